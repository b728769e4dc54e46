import { t } from '#/i18n/messages';
import { accountFailureText } from '../failureText';
import { throttledText } from '../pin/pinResetThrottle';

export const VERIFICATION_CODE_LENGTH = 6;

/** Supports the digits of all scripts. Unicode lists each script's ten digits in order, beginning with zero. */
function valueOfDigit(digit: string): number {
  const at = digit.codePointAt(0)!;
  let first = at;
  while (/\p{Nd}/u.test(String.fromCodePoint(first - 1))) first--;
  return (at - first) % 10;
}

/** Keeps only digits, but none of an email address, and converts those of other scripts. */
export const cleanVerificationCode = (text: string): string =>
  (text.replace(/\S+@\S+/, '').match(/\p{Nd}/gu) ?? []).map(valueOfDigit).join('').slice(0, VERIFICATION_CODE_LENGTH);

/** The code field's text. Other scripts aren't converted while typing: input methods would then repeat the text. */
export const codeFieldValue = (text: string): string => (/[^ -~]/.test(text) ? text : cleanVerificationCode(text));

export function verificationErrorMessage(failure: unknown, fallback: string): string {
  const byStatus = {
    429: t('Too many requests. Please wait a moment and try again.'),
    404: t('That code is no longer valid. Request a new one.'),
  };
  return throttledText(failure) ?? accountFailureText(failure, fallback, byStatus);
}
