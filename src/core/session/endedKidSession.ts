import type { KeyValueStorage } from '#/core/storage';
import { ACTIVE_IS_KID_KEY, HAS_NO_PIN_KEY } from './userScopedKeys';

/** Storage key of the user whose session was ended elsewhere while a kid's profile was active. */
const ENDED_KID_SESSION_KEY = 'endedKidSessionOf';

/**
 * Signing out of a kid's profile requires the parental PIN, but another device can end the session without it. The
 * kid's limits then stay, so that continuing as a guest doesn't lift them. Signing in to the same account again starts
 * in kid mode, where other profiles need the PIN.
 */
export function keepKidLimits(storage: KeyValueStorage, userId: string): void {
  const isGuarded = storage.getItem(ACTIVE_IS_KID_KEY) === 'true' && !storage.getItem(HAS_NO_PIN_KEY);
  if (isGuarded) storage.setItem(ENDED_KID_SESSION_KEY, userId);
}

export const hasGuestKidLimits = (storage: KeyValueStorage): boolean => storage.getItem(ENDED_KID_SESSION_KEY) !== null;

/** Call this after each sign-in. Ends the guest's kid limits. If the same user is back, they start in kid mode. */
export function endGuestKidLimits(storage: KeyValueStorage, userId: string): void {
  const endedFor = storage.getItem(ENDED_KID_SESSION_KEY);
  if (endedFor === null) return;
  storage.removeItem(ENDED_KID_SESSION_KEY);
  if (endedFor === userId) storage.setItem(ACTIVE_IS_KID_KEY, 'true');
}
