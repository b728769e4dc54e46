/** Of one account. */
export const MAX_PROFILES = 8;
