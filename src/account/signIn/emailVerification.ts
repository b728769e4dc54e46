export const VERIFICATION_CODE_LENGTH = 6;

/** The code as mails and people write it, with dashes and spaces, down to its digits. */
export const cleanVerificationCode = (text: string): string =>
  text.replace(/[^0-9]/g, '').slice(0, VERIFICATION_CODE_LENGTH);
