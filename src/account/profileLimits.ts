/** Per account. */
export const MAX_PROFILES = 8;
export const MAX_PROFILE_NAME_LENGTH = 50;
