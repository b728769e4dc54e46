import { createStore, type StoreApi } from 'zustand/vanilla';
import { systemClock } from '#/core/clock';
import { createLatestRun } from '#/core/latestRun';
import { reportOperationFailure } from '#/core/reports/telemetry';
import type { Unsubscribe } from '#/platform/subscription';
import { normalizeStreamHeaders } from '#/playback/session/streamHeaders';
import { p2pService } from '#/sources/p2p/p2pService';
import { buildSourceTags } from '#/sources/partySource';
import { getParsedStreamInfo } from '#/sources/ranking/parsedStreamInfo';
import type { WatchPartyState } from '../partyState';
import { watchPartyService } from '../watchPartyService';
import { torrentPlayability } from './lobbyCandidates';
import { type LobbyQuery, startLobbySearch } from './lobbySearch';
import { initialLobbySelection, type LobbyEffect, type LobbyEvent, type RoomInfo, reduceLobby } from './lobbySelection';
import { probeStreamUrl } from './probeStreamUrl';

const roomInfo = ({ isHost, matchKey, hostSource }: WatchPartyState): RoomInfo => ({
  isHost,
  matchKey,
  hostToken: hostSource?.matchToken ?? null,
  torrents: torrentPlayability(p2pService.store.getState()),
});

const report = (code: 'no_streams' | 'resolve_failed') =>
  reportOperationFailure('addon', 'party_sources', { type: code, code });

export type LobbySourcesStore = ReturnType<typeof createLobbySourcesStore>;

/** Searches for sources, feeds `reduceLobby` with events and carries out its effects. */
export function createLobbySourcesStore(
  party: StoreApi<WatchPartyState>,
  myId: string,
  askP2pConsent: () => Promise<boolean>,
) {
  const store = createStore(() => initialLobbySelection(roomInfo(party.getState())));
  const searches = createLatestRun();
  let isCurrentSearch = () => false;
  let search: ReturnType<typeof startLobbySearch> | null = null;

  function carryOut(effect: LobbyEffect): void {
    const room = party.getState();
    if (effect.kind === 'ready') {
      if (effect.ready || room.readyUserIds.includes(myId)) room.emitReady(effect.ready);
    } else if (effect.kind === 'report') {
      room.emitMatchReport(effect.report.matchable, effect.report.matched, effect.report.reason);
    } else if (effect.kind === 'publish') {
      const { infoHash, stream } = effect.candidate;
      room.emitSourceUpdate({ infoHash, fileIdx: stream.fileIdx, tags: buildSourceTags(getParsedStreamInfo(stream)) });
    } else {
      const { key, url, stream, use } = effect.candidate;
      const isCurrent = isCurrentSearch;
      const probe =
        use === 'plays'
          ? probeStreamUrl(url, normalizeStreamHeaders(stream.behaviorHints))
          : Promise.resolve('unavailable' as const);
      void probe.then((verdict) => isCurrent() && dispatch({ kind: 'probed', key, verdict }));
    }
  }

  function dispatch(event: LobbyEvent): void {
    const [state, effects] = reduceLobby(store.getState(), event);
    store.setState(state);
    for (const effect of effects) carryOut(effect);
  }

  function noteRoom(): void {
    const room = party.getState();
    if (room.isInParty) dispatch({ kind: 'room-changed', room: roomInfo(room) });
  }

  return {
    store,

    async pick(key: string): Promise<void> {
      const isCurrent = isCurrentSearch;
      if (store.getState().candidates.find((candidate) => candidate.key === key)?.use === 'asks') {
        if (!(await askP2pConsent())) return;
        p2pService.saveP2pSettings({ enabled: true });
      }
      if (isCurrent()) dispatch({ kind: 'pressed', key });
    },

    /** Searches again, except in the add-ons that had results. */
    retry(): void {
      dispatch({ kind: 'retried' });
      search?.retry();
    },

    search(query: LobbyQuery, hasAddons: boolean): Unsubscribe {
      const isCurrent = searches.begin();
      isCurrentSearch = isCurrent;
      store.setState(initialLobbySelection(roomInfo(party.getState())));
      // The room may still count the user as ready for the previous film, or from before a reload.
      carryOut({ kind: 'ready', ready: false });
      const ends = [
        searches.end,
        watchPartyService.on('SOURCE_UPDATE', () => dispatch({ kind: 'host-chose' })),
        party.subscribe((now, before) => {
          if (now.hostSource !== before.hostSource || now.matchKey !== before.matchKey) noteRoom();
        }),
        p2pService.store.subscribe(
          (now, before) => torrentPlayability(now) !== torrentPlayability(before) && noteRoom(),
        ),
      ];
      search = startLobbySearch(systemClock, query, {
        onStreams: (streams) => dispatch({ kind: 'streams-added', streams }),
        onEnd(failures) {
          const { loading, streams } = store.getState();
          if (!failures) report('resolve_failed');
          else if (hasAddons && loading && streams.length === 0) report('no_streams');
          dispatch({ kind: 'search-ended', failures: failures ?? [] });
        },
      });
      ends.push(search.stop);
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
