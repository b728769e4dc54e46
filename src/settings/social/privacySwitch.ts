import { createStore } from 'zustand/vanilla';
import { createConfirmedValue } from '#/core/confirmedValue';
import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { isRefusal } from '#/core/requests/apiFailure';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { failureStatus } from '#/library/failureStatus';
import { lastKnownKey, readLastKnown, writeLastKnown } from './lastKnown';

const SWITCHES = {
  activity_visible: {
    path: '/friends/activity-visibility',
    answered: 'activityVisible',
    sent: 'visible',
    whenAbsent: true,
  },
  findable_by_name: {
    path: '/friends/discoverability',
    answered: 'findableByName',
    sent: 'findableByName',
    whenAbsent: null,
  },
  kids_activity: {
    path: '/user/kids-activity',
    answered: 'shareKidsActivity',
    sent: 'shareKidsActivity',
    whenAbsent: false,
  },
};

export type PrivacySwitchName = keyof typeof SWITCHES;
/** The user, and the profile for a switch that is kept per profile. */
export type SwitchOwners = [userId: string | undefined, profileId?: string | undefined];

interface PrivacySwitchState {
  /** Null while nothing is known. */
  position: boolean | null;
  /** False when the backend does not know this switch. */
  isOffered: boolean;
  /** The backend keeps it for the main profile, and this is another one. */
  isRefused: boolean;
  read(): Promise<void>;
  move(isOn: boolean): Promise<void>;
}

/** A switch that the account keeps. It starts at the last confirmed position, and fails without a message. */
export function createPrivacySwitch(
  { api, storage }: { api: Pick<ApiClient, 'get' | 'patch'>; storage: KeyValueStorage },
  name: PrivacySwitchName,
  owners: SwitchOwners,
) {
  const { path, answered, sent, whenAbsent } = SWITCHES[name];
  const key = lastKnownKey(name, ...owners);
  const isForMainProfile = name === 'kids_activity';
  const refusedKey = isForMainProfile ? lastKnownKey(`${name}_not_main`, ...owners) : null;
  const [, profileId] = owners;
  // A write that waits its turn still speaks for the profile that made it.
  const options = profileId ? { headers: { 'X-Profile-Id': profileId } } : {};
  const remembered = readLastKnown(storage, key);

  const value = createConfirmedValue(remembered, (position, confirmed) => {
    writeLastKnown(storage, key, confirmed);
    store.setState({ position });
  });

  function setRefused(isRefused: boolean): void {
    writeLastKnown(storage, refusedKey, isRefused || null);
    store.setState({ isRefused });
  }

  function onFailure(failure: unknown): void {
    if (isForMainProfile && failureStatus(failure) === 403) setRefused(true);
  }

  async function load(): Promise<boolean | null> {
    const received = asRecord((await api.get(path, options)).data.data)[answered];
    const position = typeof received === 'boolean' ? received : whenAbsent;
    setRefused(false);
    store.setState({ isOffered: position !== null });
    return position;
  }

  const store = createStore<PrivacySwitchState>(() => ({
    position: remembered,
    isOffered: true,
    isRefused: readLastKnown(storage, refusedKey) === true,
    read: () => value.read(load).catch(onFailure),
    move(isOn) {
      const write = () =>
        api.patch(path, { [sent]: isOn }, options).then(
          () => isOn,
          // It may have been moved although the answer was lost.
          (failure) => (isRefusal(failure) ? Promise.reject(failure) : load()),
        );
      return value.move(isOn, write).catch(onFailure);
    },
  }));
  return store;
}

/** They outlive their page: a write may still be under way when it is opened again. */
const switches = new Map<string, ReturnType<typeof createPrivacySwitch>>();

export function privacySwitchOf(name: PrivacySwitchName, owners: SwitchOwners) {
  const id = [name, ...owners].join(' ');
  const store = switches.get(id) ?? createPrivacySwitch({ api: apiClient, storage }, name, owners);
  switches.set(id, store);
  return store;
}
