// biome-ignore-all lint/correctness/noComponentHookFactories: called once for each tracker, while this module loads
import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react';
import { useProfilesStore } from '#/account/ProfileProvider';
import { systemClock } from '#/core/clock';
import { watchNetwork } from '#/core/network';
import { backendOnline } from '#/core/requests/backendOnline';
import { useAuthStore } from '#/core/session/AuthProvider';
import { storage } from '#/core/storage';
import { createStoreContext } from '#/core/storeContext';
import { onAppStateChange } from '#/platform/device/appState';
import { pindleToTrackerItem, simklToTrackerItem } from './trackerItems';
import { TRACKERS, type TrackerDescriptor, type TrackerId } from './trackerRegistry';
import { pindleService, simklService, type TrackerService } from './trackerServices';
import { createTrackerStore, type TrackerState, type TrackerStoreServices } from './trackerStore';

function createTrackerContext(
  descriptor: TrackerDescriptor,
  service: TrackerService,
  toItem: TrackerStoreServices['toItem'],
) {
  const context = createStoreContext<TrackerState>(`The ${descriptor.name} context must be used within its provider`);

  function Provider({ children }: { children: ReactNode }) {
    const account = useAuthStore();
    const profiles = useProfilesStore();
    const [{ store, setSession, connect }] = useState(() =>
      createTrackerStore({
        descriptor,
        service,
        toItem,
        watchNetwork,
        onAppStateChange,
        storage,
        clock: systemClock,
        backendOnline,
      }),
    );
    useLayoutEffect(() => {
      const follow = () => {
        const { activeProfile, isReady } = profiles.getState();
        const accountId = account.getState().user?.id ?? null;
        setSession({ accountId, profileId: activeProfile?.id ?? null, isReady });
      };
      follow();
      const ends = [account.subscribe(follow), profiles.subscribe(follow)];
      return () => {
        for (const end of ends) end();
      };
    }, [account, profiles, setSession]);
    useEffect(() => connect(), [connect]);
    return <context.StoreProvider store={store}>{children}</context.StoreProvider>;
  }

  return { Provider, useTracker: context.useStoreContext };
}

export const { Provider: SimklProvider, useTracker: useSimkl } = createTrackerContext(
  TRACKERS.simkl,
  simklService,
  simklToTrackerItem,
);

export const { Provider: PindleProvider, useTracker: usePindle } = createTrackerContext(
  TRACKERS.pindle,
  pindleService,
  pindleToTrackerItem,
);

export function useTrackers(): Readonly<Record<TrackerId, TrackerState>> {
  const simkl = useSimkl();
  const pindle = usePindle();
  return { simkl, pindle };
}
