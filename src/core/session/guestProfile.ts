/** The profile of a user without an account. It exists on this device only. */
export const GUEST_PROFILE_ID = 'guest';

/** The profile id to send to the backend, which doesn't know the guest profile. */
export function serverProfileId(profileId: string | null | undefined): string | null {
  return profileId && profileId !== GUEST_PROFILE_ID ? profileId : null;
}
