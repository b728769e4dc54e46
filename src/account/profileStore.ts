import { createStore } from 'zustand/vanilla';
import { withinBudget } from '#/core/clock';
import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import type { BackendOnline } from '#/core/requests/backendOnline';
import { type BackendTaskServices, createBackendTask } from '#/core/requests/backendTask';
import {
  isProfileNotFound,
  ProfileGoneReportGuard,
  profileGoneReport,
  withoutProfile,
} from '#/core/requests/profileGone';
import { RequestFailure } from '#/core/requests/requestClient';
import { isEmailVerified } from '#/core/session/authService';
import type { AuthState } from '#/core/session/authStore';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import type { ProfileSyncEvent } from '#/core/syncBuses';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import { hasNoResponse } from './failureText';
import { MAX_PROFILES } from './profileLimits';
import {
  PROFILE_DEFAULTS,
  type Profile,
  type ProfileInput,
  type ProfileList,
  type ProfileService,
} from './profileService';
import { decideProfileAuthStep, decideProfileStart, type ProfileAuthStep } from './profileStartDecisions';

export interface ProfilesState {
  /** In the account's order; the first is the main profile. */
  profiles: readonly Profile[];
  activeProfile: Profile | null;
  isLoading: boolean;
  /** False until the app knows which profile is active at startup, if any. */
  isReady: boolean;
  /** The backend did not respond, and there are no cached profiles. Loading is retried. */
  loadFailed: boolean;
  /**
   * Whether content is filtered for a kid. Stays true after the kid's profile was deleted on another device, until
   * another profile is chosen.
   */
  isKidMode: boolean;
  canCreateMore: boolean;
  loadProfiles(): Promise<void>;
  createProfile(input: ProfileInput): Promise<Profile>;
  updateProfile(id: string, changes: Partial<ProfileInput>): Promise<void>;
  deleteProfile(id: string): Promise<void>;
  /** Doesn't ask for the parental PIN: the caller has to. */
  switchProfile(id: string): void;
}

interface ProfileStoreServices extends BackendTaskServices {
  backendOnline: Pick<BackendOnline, 'subscribe' | 'tryLater' | 'addUnsent' | 'sendUnsent'>;
  service: ProfileService;
  account: {
    getState(): Pick<AuthState, 'user' | 'isGuest' | 'isLoading' | 'wasAccountDeleted'>;
    subscribe(listener: () => void): Unsubscribe;
  };
  onActiveProfileGone(listener: (profileId: string, route: string) => void): Unsubscribe;
  subscribeProfileSync(listener: (event: ProfileSyncEvent) => Promise<void>): Unsubscribe;
  refreshTheme(): void;
  report(event: TelemetryEvent): void;
  /** Called when a profile was deleted, so that its local data is deleted too. */
  onProfileDeleted(profileId: string): void;
  /** Called when another device has deleted the active profile. */
  onActiveProfileLost(): void;
}

export const GUEST_PROFILE: Profile = {
  ...PROFILE_DEFAULTS,
  id: GUEST_PROFILE_ID,
  get name() {
    return t('Guest');
  },
  isKid: false,
  createdAt: '1970-01-01T00:00:00.000Z',
};

/** Longest wait for the list that tells whether a request without a response was carried out. */
const RESPONSE_MS = 10_000;

const isMissing = (failure: unknown): boolean =>
  failure instanceof RequestFailure && isProfileNotFound(failure.response?.status, failure.response?.data);

/** True until the app first chooses a profile. The start mode "ask" shows the profile picker only for this choice. */
let isFirstChoice = true;

/**
 * The account's profiles and the active one. A change is written to the device's storage before listeners are notified,
 * because the API client, the theme and the filters for kids read it from there.
 *
 * Responses are dropped when the account has changed since the request.
 */
export function createProfileStore(services: ProfileStoreServices) {
  const { service, account, refreshTheme } = services;
  const reported = new ProfileGoneReportGuard();
  /** The account that the current profiles belong to, and the last step taken for it. */
  let followed: { accountId: string | null; step?: ProfileAuthStep } = { accountId: null };
  /** Incremented with every change of the account. */
  let generation = 0;
  /** Incremented with every change of the list on this device. */
  let edits = 0;
  /** Name of a new profile that may already exist, since the request to create it got no response. */
  let unconfirmedName: string | null = null;

  const isGuest = () => store.getState().activeProfile?.id === GUEST_PROFILE_ID;
  const mainProfile = () => store.getState().profiles[0];
  const isMainActive = () => mainProfile() !== undefined && store.getState().activeProfile?.id === mainProfile()?.id;

  function hold(profiles: readonly Profile[], activeId: string | null | undefined, more: Partial<ProfilesState> = {}) {
    const activeProfile = profiles.find(({ id }) => id === activeId) ?? null;
    store.setState({
      ...more,
      profiles,
      activeProfile,
      isKidMode: activeProfile?.isKid ?? service.getActiveProfileIsKid(),
      canCreateMore: activeProfile?.id !== GUEST_PROFILE_ID && profiles.length < MAX_PROFILES,
    });
  }

  /** Sets a list that was changed on this device, and caches it for an offline start. */
  function holdEdited(profiles: readonly Profile[], activeId: string | undefined): void {
    edits += 1;
    service.cacheProfiles(profiles);
    noteSeen(profiles);
    hold(profiles, activeId);
  }

  function activate(profiles: readonly Profile[], profile: Profile): void {
    service.setActiveProfileId(profile.id, profile.isKid);
    hold(profiles, profile.id);
  }

  /** Sets the list and decides which profile is active. */
  function choose(profiles: readonly Profile[]): void {
    const rememberedId = service.getActiveProfileId();
    const remembered = profiles.find(({ id }) => id === rememberedId);
    const mode = isFirstChoice ? service.getStartMode() : 'last';
    isFirstChoice = false;
    // If a kid used the device last and their profile is gone, even the only one left isn't entered without asking.
    const mustAsk = !remembered && service.getActiveProfileIsKid();
    const decision = mustAsk ? { kind: 'pick' as const } : decideProfileStart({ profiles, rememberedId, mode });
    const chosen = decision.kind === 'enter' && profiles.find(({ id }) => id === decision.profileId);
    if (chosen) activate(profiles, chosen);
    else {
      service.forgetActiveProfile();
      hold(profiles, null);
    }
  }

  /** Repeats the request if the list was changed on this device meanwhile, since the response would undo the change. */
  async function readList(isCurrent: () => boolean): Promise<ProfileList> {
    const before = edits;
    const result = await service.getProfiles(() => isCurrent() && edits === before);
    return edits === before || !isCurrent() ? result : readList(isCurrent);
  }

  /** Creates the account's first profile, unless another device has just done so. */
  async function createFirst(isCurrent: () => boolean): Promise<void> {
    const name = account.getState().user?.username || 'Main';
    let profiles: Profile[];
    try {
      profiles = [await service.createProfile({ ...PROFILE_DEFAULTS, name })];
    } catch (error) {
      if (!isCurrent()) return;
      ({ profiles } = await service.getProfiles(isCurrent));
      if (profiles.length === 0) throw error;
    }
    if (!isCurrent()) return;
    service.cacheProfiles(profiles);
    activate(profiles, profiles[0]!);
  }

  function noteSeen(profiles: readonly Profile[]): void {
    const { accountId } = followed;
    if (!accountId) return;
    service.keepSeenIds(accountId, [...new Set([...service.getSeenIds(accountId), ...profiles.map(({ id }) => id)])]);
  }

  /**
   * Call only with profiles that are known to be deleted. A profile can also be missing from the list because the
   * backend was restored from a backup.
   */
  function emitDeleted(ids: readonly string[], accountId = followed.accountId): void {
    if (!accountId) return;
    const seen = service.getSeenIds(accountId);
    const deleted = seen.filter((id) => ids.includes(id));
    if (deleted.length === 0) return;
    service.keepSeenIds(
      accountId,
      seen.filter((id) => !ids.includes(id)),
    );
    for (const id of deleted) services.onProfileDeleted(id);
  }

  /** Loads the list after a request without a response, to see whether it was carried out. */
  async function askForList(): Promise<readonly Profile[] | null> {
    const own = generation;
    const result = await withinBudget(
      readList(() => own === generation),
      RESPONSE_MS,
      services.clock,
    );
    return result?.isFromAccount ? result.profiles : null;
  }

  async function load(): Promise<void> {
    const own = generation;
    const isCurrent = () => own === generation;
    const cached = service.getCachedProfiles();
    noteSeen(cached);
    const rememberedId = service.getActiveProfileId();
    const isEnough = rememberedId ? cached.some(({ id }) => id === rememberedId) : cached.length > 0;
    // In start mode "ask", a single cached profile isn't entered before the backend's list arrives: another device may
    // have added a second one, and the user then has to choose.
    const mayHaveToAsk = isFirstChoice && cached.length === 1 && service.getStartMode() === 'ask';
    if (isEnough && !mayHaveToAsk && !store.getState().isReady) {
      choose(cached);
      store.setState({ isReady: true });
    }
    const { profiles, deletedIds, isFromAccount } = await readList(isCurrent);
    if (!isCurrent()) return;
    const { activeProfile } = store.getState();
    const isLost = isFromAccount && activeProfile && !profiles.some(({ id }) => id === activeProfile.id);
    if (profiles.length > 0) choose(profiles);
    // Only an empty list from the backend means that the account has no profiles yet.
    else if (isFromAccount) await createFirst(isCurrent);
    if (isLost && isCurrent()) services.onActiveProfileLost();
    if (isCurrent()) {
      noteSeen(profiles);
      emitDeleted(deletedIds);
    }
    if (!isFromAccount) throw new Error('The account has not told its profiles');
  }

  const task = createBackendTask(services, {
    name: 'Profile',
    work: load,
    onEnd() {
      store.setState({ isLoading: false, isReady: true, loadFailed: store.getState().profiles.length === 0 });
    },
  });

  async function loadProfiles(): Promise<void> {
    if (followed.step !== 'load') return;
    // The error screen stays during a retry.
    if (!store.getState().loadFailed) store.setState({ isLoading: true });
    await task.run();
  }

  function followAccount(): void {
    const { user, isGuest: isGuestMode, isLoading, wasAccountDeleted } = account.getState();
    // An unconfirmed email address may be mistyped, so nothing is loaded or created until it is confirmed.
    const isWaiting = user !== null && !isEmailVerified(user);
    const step = decideProfileAuthStep({
      authLoading: isLoading || isWaiting,
      signedIn: user !== null && !isWaiting,
      isGuest: isGuestMode,
    });
    const accountId = user?.id ?? null;
    if (step === 'wait' || (step === followed.step && accountId === followed.accountId)) return;
    const { accountId: lastAccountId } = followed;
    const isOtherUser = lastAccountId !== null && accountId !== lastAccountId;
    followed = { accountId, step };
    generation += 1;
    task.reset();
    if (step === 'load') {
      if (isGuest() || isOtherUser) hold([], null, { loadFailed: false });
      void loadProfiles();
      return;
    }
    const settled = { isLoading: false, isReady: true, loadFailed: false };
    if (step === 'guest') {
      const profile = service.isGuestKid() ? { ...GUEST_PROFILE, isKid: true } : GUEST_PROFILE;
      service.setActiveProfileId(profile.id, profile.isKid);
      hold([profile], profile.id, settled);
    } else {
      service.clearActiveProfile();
      // A single update, so that listeners never see a state in between.
      hold([], null, settled);
    }
    if (wasAccountDeleted && lastAccountId) emitDeleted(service.getSeenIds(lastAccountId), lastAccountId);
  }

  function requireAccount(): void {
    if (isGuest()) throw new Error(t('Profiles need a Kinzo account.'));
  }

  /** Kids can't manage profiles, however they reached the screen. */
  function requireGrownUp(): void {
    if (store.getState().isKidMode) throw new Error(t('Only a grown-up profile can manage profiles.'));
  }

  async function createProfile(input: ProfileInput): Promise<Profile> {
    requireAccount();
    if (input.isKid && !mainProfile()) throw new Error(t('The main profile cannot be a kids profile'));
    if (input.isKid && !isMainActive()) throw new Error(t('Only the main profile can create kids profiles'));
    requireGrownUp();
    const own = generation;
    const { profiles: before } = store.getState();
    const profile = await service.createProfile(input).catch(async (failure) => {
      if (hasNoResponse(failure)) unconfirmedName = input.name;
      const isNew = ({ id, name }: Profile) => name === input.name && !before.some((other) => other.id === id);
      const made = unconfirmedName === input.name && (await askForList())?.find(isNew);
      if (!made) throw failure;
      // An earlier request has already created the profile, perhaps with other input.
      await service.updateProfile(made.id, input);
      return { ...made, ...input };
    });
    unconfirmedName = null;
    if (own !== generation) return profile;
    const { profiles, activeProfile } = store.getState();
    if (!activeProfile) service.setActiveProfileId(profile.id, profile.isKid);
    // Removed first, since the profile is already in the list if that was loaded meanwhile.
    holdEdited([...withoutProfile(profiles, profile.id), profile], activeProfile?.id ?? profile.id);
    return profile;
  }

  async function updateProfile(id: string, changes: Partial<ProfileInput>): Promise<void> {
    requireAccount();
    const profile = store.getState().profiles.find((profile) => profile.id === id);
    if (!profile) return;
    if (changes.isKid && id === mainProfile()?.id) throw new Error(t('The main profile cannot be a kids profile'));
    if ((profile.isKid || changes.isKid) && !isMainActive()) {
      throw new Error(t('Only the main profile can manage kids profiles'));
    }
    requireGrownUp();
    const own = generation;
    await service.updateProfile(id, changes).catch((failure) => {
      if (isMissing(failure)) void loadProfiles();
      throw failure;
    });
    if (own !== generation) return;
    const { profiles, activeProfile } = store.getState();
    holdEdited(
      profiles.map((profile) => (profile.id === id ? { ...profile, ...changes } : profile)),
      activeProfile?.id,
    );
  }

  async function deleteProfile(id: string): Promise<void> {
    requireAccount();
    const profile = store.getState().profiles.find((profile) => profile.id === id);
    if (!profile || id === mainProfile()?.id) return;
    if (profile.isKid && !isMainActive()) throw new Error(t('Only the main profile can delete kids profiles'));
    requireGrownUp();
    const own = generation;
    const { accountId } = followed;
    await service.deleteProfile(id).catch(async (failure) => {
      // Despite the failure, the profile may have been deleted, by this request or an earlier one.
      const isThere = (profile: Profile) => profile.id === id;
      const left = hasNoResponse(failure) && (await askForList());
      if (!isMissing(failure) && (!left || left.some(isThere))) throw failure;
    });
    if (own === generation) {
      const { profiles, activeProfile } = store.getState();
      const others = withoutProfile(profiles, id);
      const next = activeProfile?.id === id ? others[0] : activeProfile;
      if (next && next !== activeProfile) service.setActiveProfileId(next.id, next.isKid);
      holdEdited(others, next?.id);
    }
    emitDeleted([id], accountId);
  }

  function switchProfile(id: string): void {
    // Not awaited, since unsent changes can be sent in the background.
    void services.backendOnline.sendUnsent();
    const { profiles } = store.getState();
    const profile = profiles.find((other) => other.id === id);
    service.setActiveProfileId(id, profile?.isKid);
    hold(profiles, id);
  }

  function onGone(profileId: string, route: string): void {
    if (service.getActiveProfileId() !== profileId) return;
    console.warn('[Profile] active profile no longer exists, choosing again');
    if (reported.take(profileId)) services.report(profileGoneReport(route));
    service.forgetCachedProfile(profileId);
    service.forgetActiveProfile();
    hold(withoutProfile(store.getState().profiles, profileId), null);
    services.onActiveProfileLost();
    void loadProfiles();
  }

  const store = createStore<ProfilesState>(() => ({
    profiles: [],
    activeProfile: null,
    isLoading: true,
    isReady: false,
    loadFailed: false,
    isKidMode: false,
    canCreateMore: false,
    loadProfiles,
    createProfile,
    updateProfile,
    deleteProfile,
    switchProfile,
  }));
  hold(service.getCachedProfiles(), service.getActiveProfileId());

  /** Follows the account until the returned function is called. */
  function connect(): Unsubscribe {
    followAccount();
    const ends = [
      account.subscribe(followAccount),
      task.connect(),
      services.onActiveProfileGone(onGone),
      services.subscribeProfileSync(async (event) => {
        await loadProfiles();
        const isThere = (id: string) => store.getState().profiles.some((profile) => profile.id === id);
        if (event.type === 'deleted' && !isThere(event.id)) emitDeleted([event.id]);
        refreshTheme();
      }),
    ];
    return () => {
      generation += 1;
      for (const end of ends) end();
    };
  }

  return { store, connect };
}
