import { useEffect, useState } from 'react';
import { createStore } from 'zustand/vanilla';
import { monotonicNow, systemClock } from '#/core/clock';
import { reportError } from '#/core/reports/telemetry';
import { partyStreamsParams } from '#/library/episodes/partyEpisodes';
import { useWatchParty, useWatchPartyStore } from '#/party/WatchPartyProvider';
import { watchPartyService as service } from '#/party/watchPartyService';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import type { Transport } from '../controls/transport';
import type { Playback } from '../playback';
import { playsWithParty } from './partyRole';
import { IN_STEP, startPartySync } from './partySync';
import { createEngineLatencies } from './syncCore';

/** What one party has taught about the engines serves the next. */
const latencies = createEngineLatencies();
const report = (errorType: string, context: string) => reportError({ category: 'party', errorType, context });

export function usePartySync(playback: Playback, transport: Transport, { id, episodeId }: PlayerRouteParams) {
  const party = useWatchPartyStore();
  const isPartyPlayer = useWatchParty(playsWithParty);
  const [view] = useState(() => createStore(() => IN_STEP));

  useEffect(() => {
    if (!isPartyPlayer) return;
    const showsRoomTitle = () => {
      const { isHost, media } = party.getState();
      // The host's own title is the room's, and a guest's player was opened for one of the room's.
      const wanted = isHost || !media ? null : partyStreamsParams(media);
      return !wanted || (wanted.id === id && wanted.episodeId === episodeId);
    };
    const services = { playback, party, service, clock: systemClock, monotonicNow, latencies, report, showsRoomTitle };
    const ends = [startPartySync(services, view), service.on('START_AT', transport.cancelResumeFallback)];
    return () => {
      for (const end of ends) end();
    };
  }, [isPartyPlayer, playback, party, transport, view, id, episodeId]);

  return view;
}
