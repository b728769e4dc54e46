import type { Profile } from './profileService';

/** Whether the app shows the profile picker at startup or continues with the last profile. */
export type ProfileStartMode = 'ask' | 'last';
const DEFAULT_PROFILE_START_MODE: ProfileStartMode = 'last';

export function parseProfileStartMode(value: unknown): ProfileStartMode {
  return value === 'ask' || value === 'last' ? value : DEFAULT_PROFILE_START_MODE;
}

type ProfileStartDecision = { kind: 'pick' } | { kind: 'enter'; profileId: string };

interface ProfileStart {
  profiles: readonly Profile[];
  rememberedId: string | null;
  mode: ProfileStartMode;
}

/**
 * A single profile is entered without asking. So is a kid's if it was used last, since a restart must not let the kid
 * leave it.
 */
export function decideProfileStart({ profiles, rememberedId, mode }: ProfileStart): ProfileStartDecision {
  const [first, ...others] = profiles;
  if (first && others.length === 0) return { kind: 'enter', profileId: first.id };
  const remembered = profiles.find((profile) => profile.id === rememberedId);
  if (remembered && (remembered.isKid || mode === 'last')) return { kind: 'enter', profileId: remembered.id };
  return { kind: 'pick' };
}

/** What to do with the profiles after a change of the account. */
export type ProfileAuthStep = 'load' | 'guest' | 'wait' | 'clear';

interface AccountState {
  authLoading: boolean;
  signedIn: boolean;
  isGuest: boolean;
}

export function decideProfileAuthStep({ authLoading, signedIn, isGuest }: AccountState): ProfileAuthStep {
  if (signedIn) return 'load';
  if (isGuest) return 'guest';
  return authLoading ? 'wait' : 'clear';
}

/** "auth" at startup, "switch" to change the profile, "manage" to edit profiles. */
export type ProfileSelectMode = 'auth' | 'switch' | 'manage';

/** "enter" skips the picker. */
type StartupPickerState = 'loading' | 'show' | 'enter';

export interface StartupPicker {
  mode: ProfileSelectMode;
  isLoading: boolean;
  profiles: readonly Profile[];
  activeProfileId: string | null | undefined;
  guestProfileId: string;
}

export function decideStartupPicker(picker: StartupPicker): StartupPickerState {
  const { mode, isLoading, profiles, activeProfileId, guestProfileId } = picker;
  if (isLoading && profiles.length === 0) return 'loading';
  if (mode !== 'auth') return 'show';
  // A guest has just signed in, and the account's profiles are still loading.
  if (activeProfileId === guestProfileId || profiles.some(({ id }) => id === guestProfileId)) return 'loading';
  if (isLoading || !activeProfileId) return 'show';
  const decision = decideProfileStart({ profiles, rememberedId: activeProfileId, mode: 'ask' });
  return decision.kind === 'enter' && decision.profileId === activeProfileId ? 'enter' : 'show';
}
