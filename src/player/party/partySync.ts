import type { StoreApi } from 'zustand/vanilla';
import { pendingStart } from '#/party/rules/startGate';
import type { Unsubscribe } from '#/platform/subscription';
import { followRoom } from './followRoom';
import { runStartGate } from './startGate';
import { createSyncCore, type SyncServices, type SyncStatus } from './syncCore';
import { startSyncTick } from './syncTick';

export const IN_SYNC: SyncStatus = { stalledUserIds: [], correcting: false, countdown: null };

/** Keeps a player in sync with the room, until the returned function is called. */
export function startPartySync(services: SyncServices, status: StoreApi<SyncStatus>): Unsubscribe {
  const { playback, party, service } = services;
  const core = createSyncCore(services, status);

  function holdsBroadcast(): boolean {
    // The host's position isn't sent while its source is opening. It would be 0, and the guests would seek there. Nor is
    // it sent before the host has joined a start, since a late host would pause the others.
    const { loaded, resuming } = core.film();
    const isStarting = pendingStart(party.getState().gate) !== null || !core.state.hostOnTimeline;
    return !loaded || resuming || isStarting || status.getState().stalledUserIds.length > 0;
  }

  if (party.getState().isHost) service.startHostBroadcast(playback.getLivePosition, playback.getPaused, holdsBroadcast);
  const ends = [
    playback.onSeek(({ exact }) => {
      core.seekTracker.noteSeek();
      // A seek by the viewer must not be corrected as drift.
      if (!exact) core.endHostTimeline();
    }),
    runStartGate(core),
    followRoom(core),
    startSyncTick(core),
    service.stopHostBroadcast,
    core.stop,
  ];
  return () => {
    for (const end of ends) end();
    status.setState(IN_SYNC);
  };
}
