export const VERIFICATION_CODE_LENGTH = 6;

/** Supports the digits of all scripts. Unicode lists each script's ten digits in order, beginning with zero. */
function valueOfDigit(digit: string): number {
  const at = digit.codePointAt(0)!;
  let first = at;
  while (/\p{Nd}/u.test(String.fromCodePoint(first - 1))) first--;
  return (at - first) % 10;
}

/** Removes dashes and spaces, and converts the digits of other scripts. */
export const cleanVerificationCode = (text: string): string =>
  (text.match(/\p{Nd}/gu) ?? []).map(valueOfDigit).join('').slice(0, VERIFICATION_CODE_LENGTH);

/** The code field's text. Other scripts aren't converted while typing: input methods would then repeat the text. */
export const codeFieldValue = (text: string): string => (/[^ -~]/.test(text) ? text : cleanVerificationCode(text));
