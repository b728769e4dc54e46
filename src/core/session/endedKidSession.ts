import type { KeyValueStorage } from '#/core/storage';
import { ACTIVE_IS_KID_KEY, HAS_NO_PIN_KEY } from './userScopedKeys';

/** The user whose session ended by itself while a kid was watching. */
const ENDED_KID_SESSION_KEY = 'endedKidSessionOf';

/**
 * Signing out of a kid's profile takes the parental PIN, but a session may also be ended elsewhere. Then anyone can go on
 * as a guest, and the browser may know the account's password. So the kid's limits outlast the session: a guest has them,
 * and whoever signs in to the account again types the PIN for a grown-up profile.
 */
export function keepKidLimits(storage: KeyValueStorage, userId: string): void {
  const isGuarded = storage.getItem(ACTIVE_IS_KID_KEY) === 'true' && !storage.getItem(HAS_NO_PIN_KEY);
  if (isGuarded) storage.setItem(ENDED_KID_SESSION_KEY, userId);
}

export const hasGuestKidLimits = (storage: KeyValueStorage): boolean => storage.getItem(ENDED_KID_SESSION_KEY) !== null;

/** Somebody has signed in. */
export function passOnKidLimits(storage: KeyValueStorage, userId: string): void {
  const endedFor = storage.getItem(ENDED_KID_SESSION_KEY);
  if (endedFor === null) return;
  storage.removeItem(ENDED_KID_SESSION_KEY);
  if (endedFor === userId) storage.setItem(ACTIVE_IS_KID_KEY, 'true');
}
