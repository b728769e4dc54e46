import { keepForReload, keptForReload } from '#/platform/storage/tabStore';

export const VERIFICATION_CODE_LENGTH = 6;

/** The code as mails and people write it, with dashes and spaces, down to its digits. */
export const cleanVerificationCode = (text: string): string =>
  text.replace(/[^0-9]/g, '').slice(0, VERIFICATION_CODE_LENGTH);

const PROFILE_NAME_KEY = 'kinzo.typedProfileName';

/** For whoever goes back from the code to the form, also after a reload: the account itself does not tell it yet. */
export const noteTypedProfileName = (name: string): void => keepForReload(PROFILE_NAME_KEY, name);
export const typedProfileName = (): string => keptForReload(PROFILE_NAME_KEY) ?? '';
