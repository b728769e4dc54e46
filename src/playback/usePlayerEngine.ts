import { useLayoutEffect, useState } from 'react';
import { useProfilesStore } from '#/account/ProfileProvider';
import { addonService } from '#/addons/addonService';
import { catalogService } from '#/addons/titles/catalogService';
import { monotonicNow, systemClock } from '#/core/clock';
import { watchNetwork } from '#/core/network';
import { reportPlaybackError, reportPlaybackStarted } from '#/core/reports/telemetry';
import { isServerSignedOut } from '#/core/servers/activeMediaServers';
import { authService } from '#/core/session/authService';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { useLibraryStore } from '#/library/LibraryProvider';
import { onAppStateChange } from '#/platform/device/appState';
import { releaseWakeLock, requestWakeLock } from '#/platform/device/wakeLock';
import { watchCompanion } from '#/platform/launch';
import { createTrackSession } from '#/subtitles/trackSession';
import type { EngineServices } from './engine/engineContext';
import { createPlayerEngine } from './engine/playerEngine';
import type { PlayerEngine, PlayerEngineInput, PlayerEngineState } from './engineTypes';
import { diagnosePlaybackFailure } from './failures/sourceFailureDiagnosis';
import { saveCachedLink } from './linkCache';
import { consumeRewatchIntent } from './progress/rewatchIntent';

let holds = 0;

/** True until a stored session is restored, which can take seconds. The backend's history can't arrive earlier. */
const isRestoringSession = () => authService.getStoredUser() !== null && !authService.isAuthenticated();

const addonsWithId = (addonId: string | undefined) => addonService.getActiveAddons().filter(({ id }) => id === addonId);

const SERVICES: Omit<EngineServices, 'library' | 'isLibraryLoading' | 'activeProfileId'> = {
  clock: systemClock,
  monotonicNow,
  createTrackSession,
  queryStreams: (addonId, type, ids) =>
    addonService.queryAllStreams(addonId ? addonsWithId(addonId) : addonService.getActiveAddons(), type, ids),
  getSeries: (id) => catalogService.getMetadata('series', id),
  diagnose: (addonId, url) => diagnosePlaybackFailure(addonsWithId(addonId)[0]?.manifestUrl, url),
  isServerSignedOut,
  saveCachedLink,
  consumeRewatchIntent,
  reportPlaybackError,
  reportPlaybackStarted,
  watchNetwork,
  watchCompanion,
  onAppStateChange,
  holdKeepAwake() {
    // The next episode's player opens before the last one has closed, so each hold needs its own tag.
    holds += 1;
    const tag = `kinzo-player-${holds}`;
    requestWakeLock(tag);
    return () => releaseWakeLock(tag);
  },
  log: (line) => console.log(`[Player] ${line}`),
};

/** Runs the engine while the screen is mounted. Doesn't re-render on state changes: use `useEngineState` for that. */
export function usePlayerEngine(input: PlayerEngineInput): PlayerEngine {
  const library = useLibraryStore();
  const profiles = useProfilesStore();
  const [{ player, setInput, open }] = useState(() =>
    createPlayerEngine(input, {
      ...SERVICES,
      library: library.getState(),
      isLibraryLoading: () => isRestoringSession() || library.getState().isLoading,
      activeProfileId: () => profiles.getState().activeProfile?.id,
    }),
  );
  useLayoutEffect(() => open(), [open]);
  useLayoutEffect(() => setInput(input), [setInput, input]);
  return player;
}

export const useEngineState = <Part>(
  engine: Pick<PlayerEngine, 'store'>,
  select: (state: PlayerEngineState) => Part,
): Part => useStoreWhileVisible(engine.store, select);
