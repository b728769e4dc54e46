/** The profile of someone without an account. It exists on this device alone. */
export const GUEST_PROFILE_ID = 'guest';

/** The id as the backend may hear it: none for the guest profile. */
export function serverProfileId(profileId: string | null | undefined): string | null {
  return profileId && profileId !== GUEST_PROFILE_ID ? profileId : null;
}
