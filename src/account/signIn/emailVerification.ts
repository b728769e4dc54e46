export const VERIFICATION_CODE_LENGTH = 6;

/** Each script has its ten digits in a row, from its zero on. */
function valueOfDigit(digit: string): number {
  const at = digit.codePointAt(0)!;
  let first = at;
  while (/\p{Nd}/u.test(String.fromCodePoint(first - 1))) first--;
  return (at - first) % 10;
}

/** The code as mails and people write it, with dashes and spaces and in the digits of their script. */
export const cleanVerificationCode = (text: string): string =>
  (text.match(/\p{Nd}/gu) ?? []).map(valueOfDigit).join('').slice(0, VERIFICATION_CODE_LENGTH);

/** What the field shows of it. An input method writes a text again that is changed under its hands. */
export const shownCode = (text: string): string => (/[^ -~]/.test(text) ? text : cleanVerificationCode(text));
