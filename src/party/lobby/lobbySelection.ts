import type { AddonStream } from '#/addons/addonTypes';
import type { AddonFailure } from '#/sources/search/scanRules';
import { type MatchReportResult, matchReport } from '../timing/partyTiming';
import { buildLobbyCandidates, type LobbyCandidate, type Playability } from './lobbyCandidates';

export type ProbeVerdict = 'ready' | 'unavailable';
export type LobbyProbeState = 'idle' | 'probing' | ProbeVerdict;

export interface RoomInfo {
  isHost: boolean;
  matchKey: string | null;
  hostToken: string | null;
  torrents: Playability;
}

interface LobbySelection {
  room: RoomInfo;
  streams: readonly AddonStream[];
  candidates: LobbyCandidate[];
  loading: boolean;
  /** From the last run of the search. */
  failures: AddonFailure[];
  selected: LobbyCandidate | null;
  probe: LobbyProbeState;
  /** URLs that could not be reached. */
  unavailable: readonly string[];
  userPicked: boolean;
  sourceUpdateSeen: boolean;
  matchReported: boolean;
}

export type LobbyEvent =
  | { kind: 'streams-added'; streams: readonly AddonStream[] }
  | { kind: 'search-ended'; failures: AddonFailure[] }
  | { kind: 'retried' }
  | { kind: 'room-changed'; room: RoomInfo }
  | { kind: 'host-chose' }
  | { kind: 'pressed'; key: string }
  | { kind: 'probed'; key: string; verdict: ProbeVerdict };

export type LobbyEffect =
  | { kind: 'ready'; ready: boolean }
  | { kind: 'probe' | 'publish'; candidate: LobbyCandidate }
  | { kind: 'report'; report: MatchReportResult };

export const initialLobbySelection = (room: RoomInfo): LobbySelection => ({
  room,
  streams: [],
  candidates: [],
  loading: true,
  failures: [],
  selected: null,
  probe: 'idle',
  unavailable: [],
  userPicked: false,
  sourceUpdateSeen: false,
  matchReported: false,
});

function ranked(state: LobbySelection): LobbySelection {
  const { matchKey, hostToken, torrents } = state.room;
  return { ...state, candidates: buildLobbyCandidates(state.streams, matchKey, hostToken, torrents) };
}

function applied(state: LobbySelection, event: LobbyEvent): LobbySelection {
  switch (event.kind) {
    case 'streams-added':
      return ranked({ ...state, streams: [...state.streams, ...event.streams] });
    case 'search-ended':
      return { ...state, loading: false, failures: event.failures };
    case 'retried':
      return { ...state, loading: true };
    case 'room-changed':
      return ranked({ ...state, room: event.room });
    case 'host-chose':
      return { ...state, sourceUpdateSeen: true };
    case 'pressed':
      return { ...state, userPicked: true };
    case 'probed': {
      if (state.probe !== 'probing' || state.selected?.key !== event.key) return state;
      const failed = event.verdict === 'unavailable' ? [state.selected.url] : [];
      return { ...state, probe: event.verdict, unavailable: [...state.unavailable, ...failed] };
    }
  }
}

/**
 * Returns the source to select next, if any. Pressing a row selects it, or probes it again. Until the first press, the
 * best reachable source is selected automatically, or the last one tried if none is reachable. Torrents are never
 * selected automatically before the user agrees to P2P sharing.
 */
function nextPick(state: LobbySelection, event: LobbyEvent) {
  const { candidates, userPicked, selected, unavailable, loading, probe } = state;
  if (event.kind === 'pressed') return candidates.find(({ key }) => key === event.key);
  // Late results don't replace the source of a ready user, who may not be looking at the screen.
  const isLate = event.kind === 'search-ended' || (event.kind === 'streams-added' && !loading);
  if (isLate && probe === 'ready') return undefined;
  const best =
    candidates.find(({ url, use }) => use === 'plays' && !unavailable.includes(url)) ??
    candidates.find(({ key }) => key === selected?.key) ??
    candidates.find(({ use }) => use !== 'asks');
  return userPicked || best?.key === selected?.key ? undefined : best;
}

function dueReport({ room, candidates, loading, sourceUpdateSeen, matchReported }: LobbySelection) {
  if (room.isHost || !room.matchKey || matchReported) return null;
  return matchReport({
    hostChose: sourceUpdateSeen || room.hostToken !== null,
    hostToken: room.hostToken,
    candidatesKnown: !loading,
    candidateCount: candidates.length,
    anyMatched: candidates.some(({ matched }) => matched),
  });
}

/** Returns the next state and the effects to carry out. */
export function reduceLobby(before: LobbySelection, event: LobbyEvent): [LobbySelection, LobbyEffect[]] {
  let state = applied(before, event);
  const effects: LobbyEffect[] = [];
  const { isHost } = state.room;
  if (isHost && state.probe === 'ready' && before.probe !== 'ready') effects.push({ kind: 'ready', ready: true });

  const candidate = nextPick(state, event);
  if (candidate) {
    state = { ...state, selected: candidate, probe: 'probing' };
    effects.push({ kind: 'ready', ready: false }, { kind: 'probe', candidate });
    if (isHost) effects.push({ kind: 'publish', candidate });
  }

  const report = dueReport(state);
  if (report) {
    state = { ...state, matchReported: true };
    effects.push({ kind: 'report', report });
  }
  return [state, effects];
}
