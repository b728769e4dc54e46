import { useEffect, useEffectEvent, useState } from 'react';
import { createStore } from 'zustand/vanilla';
import { monotonicNow, systemClock } from '#/core/clock';
import { reportError } from '#/core/reports/telemetry';
import { partyRoomKey, partyStreamsParams } from '#/library/episodes/partyEpisodes';
import { useWatchParty, useWatchPartyStore } from '#/party/WatchPartyProvider';
import { watchPartyService as service } from '#/party/watchPartyService';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import type { Transport } from '../controls/transport';
import type { Playback } from '../playback';
import { playsWithParty } from './partyRole';
import { IN_SYNC, startPartySync } from './partySync';
import type { PartyTitle } from './partyTitle';
import { createEngineLatencies } from './syncCore';

/** Defined outside the hook, so that the next party starts with the delays measured in this one. */
const latencies = createEngineLatencies();
const report = (errorType: string, context: string) => reportError({ category: 'party', errorType, context });

export function usePartySync(
  playback: Playback,
  transport: Transport,
  { id, episodeId }: PlayerRouteParams,
  own: PartyTitle | null,
) {
  const party = useWatchPartyStore();
  const isPartyPlayer = useWatchParty(playsWithParty);
  const [status] = useState(() => createStore(() => IN_SYNC));

  const showsRoomTitle = useEffectEvent(() => {
    const { isHost, media } = party.getState();
    if (!media) return true;
    // Until the host's player has loaded and announced its title, the room still has the previous one.
    if (isHost) return !own || own.roomKey === partyRoomKey(media);
    // A guest's player was opened with the parameters of the room's title, so it is outdated if those have changed.
    const wanted = partyStreamsParams(media);
    return wanted.id === id && wanted.episodeId === episodeId;
  });
  useEffect(() => {
    if (!isPartyPlayer) return;
    const services = { playback, party, service, clock: systemClock, monotonicNow, latencies, report };
    const ends = [
      startPartySync({ ...services, showsRoomTitle: () => showsRoomTitle() }, status),
      service.on('START_AT', transport.cancelResumeFallback),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [isPartyPlayer, playback, party, transport, status]);

  return status;
}
