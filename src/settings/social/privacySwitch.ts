import { createStore } from 'zustand/vanilla';
import { createOptimisticValue } from '#/core/optimisticValue';
import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { isRefusal } from '#/core/requests/apiFailure';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { failureStatus } from '#/library/failureStatus';
import { lastKnownKey, readLastKnown, writeLastKnown } from './lastKnown';

const SWITCHES = {
  activity_visible: {
    path: '/friends/activity-visibility',
    responseField: 'activityVisible',
    requestField: 'visible',
    defaultPosition: true,
  },
  findable_by_name: {
    path: '/friends/discoverability',
    responseField: 'findableByName',
    requestField: 'findableByName',
    defaultPosition: null,
  },
  kids_activity: {
    path: '/user/kids-activity',
    responseField: 'shareKidsActivity',
    requestField: 'shareKidsActivity',
    defaultPosition: false,
  },
};

export type PrivacySwitchName = keyof typeof SWITCHES;
/** The user, plus the profile for a switch that each profile has. */
export type SwitchOwners = [userId: string | undefined, profileId?: string | undefined];

interface PrivacySwitchState {
  /** Null until it is known. */
  position: boolean | null;
  /** False if the backend doesn't support this switch. */
  isOffered: boolean;
  /** True if the backend refused the switch because only the main profile has it. */
  isRefused: boolean;
  read(): Promise<void>;
  move(isOn: boolean): Promise<void>;
}

/** A switch that is stored on the backend. Starts at the last confirmed position, and fails silently. */
export function createPrivacySwitch(
  { api, storage }: { api: Pick<ApiClient, 'get' | 'patch'>; storage: KeyValueStorage },
  name: PrivacySwitchName,
  owners: SwitchOwners,
) {
  const { path, responseField, requestField, defaultPosition } = SWITCHES[name];
  const key = lastKnownKey(name, ...owners);
  const isForMainProfile = name === 'kids_activity';
  const refusedKey = isForMainProfile ? lastKnownKey(`${name}_not_main`, ...owners) : null;
  const [, profileId] = owners;
  // Names the profile, since another one may be active when a queued write is sent.
  const options = profileId ? { headers: { 'X-Profile-Id': profileId } } : {};
  const remembered = readLastKnown(storage, key);

  const value = createOptimisticValue(remembered, (position, confirmed) => {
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
    const received = asRecord((await api.get(path, options)).data.data)[responseField];
    const position = typeof received === 'boolean' ? received : defaultPosition;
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
        api.patch(path, { [requestField]: isOn }, options).then(
          () => isOn,
          // If the response was lost, the change may have been saved: reads the value again.
          (failure) => (isRefusal(failure) ? Promise.reject(failure) : load()),
        );
      return value.move(isOn, write).catch(onFailure);
    },
  }));
  return store;
}

/** Kept when their page closes, because a write may still be pending when it is opened again. */
const switches = new Map<string, ReturnType<typeof createPrivacySwitch>>();

export function privacySwitchOf(name: PrivacySwitchName, owners: SwitchOwners) {
  const id = [name, ...owners].join(' ');
  const store = switches.get(id) ?? createPrivacySwitch({ api: apiClient, storage }, name, owners);
  switches.set(id, store);
  return store;
}
