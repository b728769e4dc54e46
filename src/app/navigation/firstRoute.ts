import { type AccountUser, isEmailVerified } from '#/core/session/authService';
import type { RootRoute } from '#/ui/navigation/routes';

export interface SessionState {
  user: AccountUser | null;
  isGuest: boolean;
  /** The stored session has not been read yet. */
  isSessionLoading: boolean;
  hasActiveProfile: boolean;
  areProfilesReady: boolean;
}

/** The app's first screen, or undefined until it can be decided. */
export function decideFirstRoute(session: SessionState): RootRoute | undefined {
  const { user, isGuest, isSessionLoading, hasActiveProfile, areProfilesReady } = session;
  if (isSessionLoading) return undefined;
  if (!user && !isGuest) return 'Auth';
  if (user && !isEmailVerified(user)) return 'EmailVerification';
  if (!areProfilesReady) return undefined;
  return user && !hasActiveProfile ? 'ProfileSelect' : 'MainTabs';
}
