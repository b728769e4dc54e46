import type { Profile } from './profileService';

/** Whether the app asks who is watching at every start, or goes on with the last profile. */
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

/** A choice of one is none, and a kid does not get to choose another profile by starting the app again. */
export function decideProfileStart({ profiles, rememberedId, mode }: ProfileStart): ProfileStartDecision {
  const [first, ...others] = profiles;
  if (first && others.length === 0) return { kind: 'enter', profileId: first.id };
  const remembered = profiles.find((profile) => profile.id === rememberedId);
  if (remembered && (remembered.isKid || mode === 'last')) return { kind: 'enter', profileId: remembered.id };
  return { kind: 'pick' };
}

/** What the account's state asks of the profiles. */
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

/** On the way into the app ("auth"), to change over ("switch") or to edit ("manage"). */
export type ProfileSelectMode = 'auth' | 'switch' | 'manage';

/** The picker is shown, or has nothing to ask and gives way to the app. */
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
  // Left over from a guest who has just signed in: the account's own list is on its way.
  if (activeProfileId === guestProfileId || profiles.some(({ id }) => id === guestProfileId)) return 'loading';
  if (isLoading || !activeProfileId) return 'show';
  const decision = decideProfileStart({ profiles, rememberedId: activeProfileId, mode: 'ask' });
  return decision.kind === 'enter' && decision.profileId === activeProfileId ? 'enter' : 'show';
}
