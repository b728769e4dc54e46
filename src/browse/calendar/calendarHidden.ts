import { useEffect, useState, useSyncExternalStore } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { authService } from '#/core/session/authService';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { subscribeAccessToken } from '#/core/session/tokenStore';
import { storage } from '#/core/storage';
import { syncService } from '#/library/sync/syncService';

interface CalendarHiddenState {
  /** Ids of the series that the profile has hidden. */
  ids: readonly string[];
  /** The list is known, or its request has timed out. */
  ready: boolean;
}

interface Held extends CalendarHiddenState {
  /** Null without an account. */
  profileId: string | null;
}

const TIMEOUT_MS = 1500;
const calendarHiddenKey = (profileId: string) => `calendar_hidden_${profileId}`;
const idsIn = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((id) => typeof id === 'string' && id !== '') : [];

function storedFor(profileId: string | null): Held {
  const stored = profileId ? storage.getJSON(calendarHiddenKey(profileId)) : [];
  return { profileId, ids: idsIn(stored), ready: Array.isArray(stored) };
}

/**
 * The profile's list of hidden series: the stored one until the backend responds. A new `refreshKey` loads it again.
 */
export function useCalendarHidden(refreshKey = 0): CalendarHiddenState {
  const activeId = useProfiles(({ activeProfile }) => activeProfile?.id ?? null);
  const isSignedIn = useSyncExternalStore(subscribeAccessToken, authService.isAuthenticated);
  const profileId = isSignedIn && activeId !== GUEST_PROFILE_ID ? activeId : null;
  const [held, setHeld] = useState(() => storedFor(profileId));
  if (held.profileId !== profileId) setHeld(storedFor(profileId));

  // biome-ignore lint/correctness/useExhaustiveDependencies: `refreshKey` triggers a reload
  useEffect(() => {
    if (!profileId) return;
    let isCurrent = true;
    const settle = (ids?: string[]) => {
      if (!isCurrent) return;
      setHeld((last) => {
        if (ids && ids.join() !== last.ids.join()) return { ...last, ids, ready: true };
        return last.ready ? last : { ...last, ready: true };
      });
    };
    const timer = setTimeout(() => settle(), TIMEOUT_MS);
    syncService.pullCalendarHidden(profileId).then(
      (hidden) => {
        const ids = idsIn(hidden);
        storage.setJSON(calendarHiddenKey(profileId), ids);
        settle(ids);
      },
      () => settle(),
    );
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [profileId, refreshKey]);

  return held;
}
