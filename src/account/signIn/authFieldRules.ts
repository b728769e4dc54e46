import { t } from '#/i18n/messages';
import { trimEmail } from './trimEmail';

// Each rule returns the problem of a field, or undefined.

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

function describeEmailProblem(typed: string): string | undefined {
  const email = trimEmail(typed);
  if (email === '') return t('Please fill in all fields');
  if (email.length > 255) return t('Email is too long');
  return EMAIL.test(email) ? undefined : t('Enter a valid email address');
}

export function describeUsernameProblem(typed: string): string | undefined {
  const username = typed.trim();
  if (username.length < 2) return t('Username must be at least 2 characters');
  if (username.length > 32) return t('Username can be at most 32 characters');
  if (/\s/.test(username)) {
    const suggestion = username.replace(/\s+/g, '_').replace(/[^\w.-]/g, '');
    return suggestion.length < 2
      ? t('Usernames cannot contain spaces')
      : t('Usernames cannot contain spaces. Try "{suggestion}"', { suggestion });
  }
  return /[^\w.-]/.test(username)
    ? t('Usernames can only use letters, numbers, dots, dashes and underscores')
    : undefined;
}

function describePasswordProblem(password: string): string | undefined {
  if (password.length < 8) return t('Password must be at least 8 characters');
  if (password.length > 128) return t('Password is too long');
  if (!/[A-Z]/.test(password)) return t('Password must contain at least one uppercase letter');
  if (!/[a-z]/.test(password)) return t('Password must contain at least one lowercase letter');
  return /\d/.test(password) ? undefined : t('Password must contain at least one number');
}

export interface AuthForm {
  email: string;
  password: string;
  username: string;
  profileName: string;
}

/** Returns the form's first problem. Sign-in ignores the password rules, since a password may be older than them. */
export function describeFormProblem(form: AuthForm, isNewAccount: boolean): string | undefined {
  const { email, password, username } = form;
  const problem = describeEmailProblem(email);
  if (problem) return problem;
  if (password.trim() === '') return t('Please fill in all fields');
  if (!isNewAccount) return undefined;
  if (username.trim() === '') return t('Username is required');
  return describeUsernameProblem(username) ?? describePasswordProblem(password);
}
