import { t } from '#/i18n/messages';

// Each rule gives what is wrong with a field, or nothing.

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

function describeEmailProblem(typed: string): string | undefined {
  const email = typed.trim();
  if (email === '') return t('~sy54so');
  if (email.length > 255) return t('~2cid3m');
  return EMAIL.test(email) ? undefined : t('~1qx2kab');
}

export function describeUsernameProblem(typed: string): string | undefined {
  const username = typed.trim();
  if (username.length < 2) return t('~pbvkdo');
  if (username.length > 32) return t('~7ggq57');
  if (/\s/.test(username)) {
    const suggestion = username.replace(/\s+/g, '_').replace(/[^\w.-]/g, '');
    return suggestion.length < 2 ? t('~16589mn') : t('~1geteio', { suggestion });
  }
  return /[^\w.-]/.test(username) ? t('~149vm4x') : undefined;
}

function describePasswordProblem(password: string): string | undefined {
  if (password.length < 8) return t('~11ts6ib');
  if (password.length > 128) return t('~14qqy6p');
  if (!/[A-Z]/.test(password)) return t('~4c1rdo');
  if (!/[a-z]/.test(password)) return t('~1157nai');
  return /\d/.test(password) ? undefined : t('~11f78zh');
}

export interface AuthForm {
  email: string;
  password: string;
  username: string;
  profileName: string;
}

/** The first thing that keeps the form from being sent. Whoever signs in may have a password from before the rules. */
export function describeFormProblem(form: AuthForm, isNewAccount: boolean): string | undefined {
  const { email, password, username } = form;
  const problem = describeEmailProblem(email);
  if (problem) return problem;
  if (password.trim() === '') return t('~1sgn3hg');
  if (!isNewAccount) return undefined;
  if (username.trim() === '') return t('~4fn4q3');
  return describeUsernameProblem(username) ?? describePasswordProblem(password);
}
