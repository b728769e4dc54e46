import type { StoreApi } from 'zustand/vanilla';
import { pendingStart } from '#/party/rules/startGate';
import type { Unsubscribe } from '#/platform/subscription';
import { followRoom } from './followRoom';
import { showsOnlyClip } from './partyRole';
import { runStartGate } from './startGate';
import { createSyncCore, type SyncServices, type SyncStatus } from './syncCore';
import { startSyncTick } from './syncTick';

export const IN_SYNC: SyncStatus = { stalledUserIds: [], correcting: false, countdown: null };

/** Keeps a player in sync with the room, until the returned function is called. */
export function startPartySync(services: SyncServices, status: StoreApi<SyncStatus>): Unsubscribe {
  const { playback, party, service } = services;
  const core = createSyncCore(services, status);

  /**
   * Whether the host's position would mislead the guests: while its source is opening, the position is 0. A host who is
   * late for a start would pause them, and one at the end would keep them there, though their files may be longer. If
   * the host's film is stuck, they would jump back to it, and once more when the room waits for it.
   */
  function holdsBroadcast(): boolean {
    const film = core.film();
    const { loaded, resuming } = film;
    const isStarting = pendingStart(party.getState().gate) !== null || !core.state.hostOnTimeline;
    const isStalled = core.state.stuck.stuck || status.getState().stalledUserIds.length > 0;
    return !loaded || resuming || isStarting || isStalled || core.isAtEnd() || showsOnlyClip(film, party.getState());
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
