import { afterEach, expect, test, vi } from 'vitest';
import type { AddonStream } from '#/addons/addonTypes';
import { systemClock } from '#/core/clock';
import { DEFAULT_SETTINGS } from '#/core/settings/profileSettings';
import { findSavedRelease } from '#/sources/autoPicks/resumeTitleMatch';
import { computeMatchToken } from '#/sources/partySource';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { NO_ROOM } from '../state/roomState';
import { buildLobbyCandidates, shownCandidates } from './lobbyCandidates';
import { lobbyDownloadParams, lobbyStreamsParams, runCountdown } from './lobbyHandOver';
import { type LobbyQuery, startLobbySearch } from './lobbySearch';
import { initialLobbySelection, type LobbyEffect, type LobbyEvent, reduceLobby } from './lobbySelection';
import { probeStreamUrl } from './probeStreamUrl';

afterEach(() => void vi.useRealTimers());

const stream = (title: string, more = {}) =>
  ({ addonId: 'a', name: 'Reel', title, url: `https://films.test/${title}`, ...more }) as AddonStream;
const HASH = 'c'.repeat(40);
const small = stream('720p', { infoHash: HASH, fileIdx: 1 });
const large = stream('2160p');
const hostToken = computeMatchToken('key', HASH, 1);

function play(isHost: boolean, events: LobbyEvent[]) {
  let state = initialLobbySelection({ isHost, matchKey: 'key', hostToken: null, torrents: 'none' });
  const effects: LobbyEffect[] = [];
  for (const event of events) {
    const [next, more] = reduceLobby(state, event);
    state = next;
    effects.push(...more);
  }
  return { state, effects, of: (kind: string) => effects.filter((effect) => effect.kind === kind) };
}
const added = (...streams: AddonStream[]): LobbyEvent => ({ kind: 'streams-added', streams });
const hostPicked = (isHost: boolean): LobbyEvent => ({
  kind: 'room-changed',
  room: { isHost, matchKey: 'key', hostToken, torrents: 'none' },
});
const orders = <Item>(items: Item[]): Item[][] =>
  items.length < 2
    ? [items]
    : items.flatMap((item, index) => orders(items.toSpliced(index, 1)).map((rest) => [item, ...rest]));

test('a guest gets the host’s file in any order of events, and reports it once', () => {
  for (const events of orders([added(small), added(large), hostPicked(false)])) {
    const { state, of } = play(false, [...events, { kind: 'search-ended', failures: [] }, hostPicked(false)]);
    expect(state.selected?.stream).toBe(small);
    expect(of('report')).toEqual([{ kind: 'report', report: { matchable: true, matched: true, reason: 'matched' } }]);
    expect(of('publish')).toEqual([]);
  }
});

test('a torrent that this device can not play is not selected automatically', () => {
  const torrent = stream('2160p', { url: undefined, infoHash: HASH });
  expect(play(false, [added(torrent, stream('480p'))]).state.selected?.stream.title).toBe('480p');
});

test('a torrent is selected automatically only after the user agrees to P2P sharing', () => {
  const torrent = stream('2160p', { url: undefined, infoHash: HASH });
  const room = (torrents: 'asks' | 'plays'): LobbyEvent => ({
    kind: 'room-changed',
    room: { isHost: true, matchKey: 'key', hostToken: null, torrents },
  });
  const found: LobbyEvent[] = [room('asks'), added(torrent), { kind: 'search-ended', failures: [] }];
  expect(play(true, found)).toMatchObject({ state: { selected: null, probe: 'idle' }, effects: [] });
  expect(play(true, [...found, room('plays')]).state).toMatchObject({ selected: { use: 'plays' }, probe: 'probing' });
});

test('late results never replace the source of a ready user, but are used if there is none', () => {
  const ended: LobbyEvent = { kind: 'search-ended', failures: [] };
  const found: LobbyEvent[] = [added(stream('480p')), { kind: 'probed', key: 'a-0', verdict: 'ready' }, ended];
  expect(play(false, [...found, added(large), ended]).state.selected?.stream.title).toBe('480p');
  expect(play(false, [ended, added(large)]).state.selected?.stream).toBe(large);
});

test('only add-ons without results are retried, automatically and on a press', async () => {
  const { clock, pass } = createSimulatedTime(0);
  const asked: string[][] = [];
  let isAwake = false;
  const query: LobbyQuery = async (without, onStreams, onFailed) => {
    asked.push(['awake', 'sleepy'].filter((id) => !without.has(id)));
    if (!without.has('awake')) onStreams([stream('480p', { addonId: 'awake' })]);
    if (isAwake) onStreams([stream('1080p', { addonId: 'sleepy' })]);
    else onFailed('Sleepy', 'timeout', 'sleepy');
  };
  const found: (string | undefined)[] = [];
  const ends: (number | undefined)[] = [];
  const search = startLobbySearch(clock, query, {
    onStreams: (streams) => found.push(...streams.map(({ title }) => title)),
    onEnd: (failures) => ends.push(failures?.length),
  });
  await pass(600_000);
  expect([asked, ends]).toEqual([
    [['awake', 'sleepy'], ['sleepy'], ['sleepy'], ['sleepy']],
    [1, 1, 1, 1],
  ]);
  search.retry();
  await pass(1000);
  isAwake = true;
  await pass(600_000);
  expect([found, asked.length, ends.at(-1)]).toEqual([['480p', '1080p'], 6, 0]);
});

test('a source picked by the user is not replaced by a better one or the host’s file', () => {
  const { state } = play(false, [
    added(stream('480p')),
    { kind: 'pressed', key: 'a-0' },
    added(small, large),
    hostPicked(false),
  ]);
  expect(state.selected?.key).toBe('a-0');
});

test('the host’s pick stays once the room matches it, and is replaced while it has no token', () => {
  expect(play(true, [added(small), hostPicked(true), added(large)]).of('publish')).toHaveLength(1);
  expect(play(true, [added(stream('480p')), added(large)]).state.selected?.stream).toBe(large);
});

test('only the verdict on the selected source makes the host ready', () => {
  const late: LobbyEvent[] = [added(small), added(large), { kind: 'probed', key: 'a-0', verdict: 'ready' }];
  expect(play(true, late).state.probe).toBe('probing');
  expect(play(true, late).effects).not.toContainEqual({ kind: 'ready', ready: true });
  const own: LobbyEvent = { kind: 'probed', key: 'a-1', verdict: 'ready' };
  expect(play(true, [...late, own]).effects.at(-1)).toEqual({ kind: 'ready', ready: true });
  expect(play(false, [...late, own]).effects).not.toContainEqual({ kind: 'ready', ready: true });
});

test('an unreachable source is replaced by the next one, unless none is reachable', () => {
  const dead = (key: string): LobbyEvent => ({ kind: 'probed', key, verdict: 'unavailable' });
  const first = play(true, [added(large, small), dead('a-0')]);
  expect([first.state.selected?.stream, first.state.probe]).toEqual([small, 'probing']);
  const both = play(true, [added(large, small), dead('a-0'), dead('a-1')]);
  expect([both.state.selected?.stream, both.state.probe]).toEqual([small, 'unavailable']);
});

test('an address counts once, a bare hash is a magnet link, and the selected row is always shown', () => {
  const results = [
    stream('none', { url: undefined }),
    large,
    { ...large, addonId: 'b' },
    stream('480p', { url: undefined, infoHash: HASH }),
  ];
  const candidates = buildLobbyCandidates(results, null, null, 'none');
  expect(candidates.map(({ key, url }) => [key, url])).toEqual([
    ['a-1', large.url],
    ['a-3', `magnet:?xt=urn:btih:${HASH}`],
  ]);
  expect(shownCandidates(candidates, 1, 'a-3')).toHaveLength(2);
});

test('the sources screen gets the picked source among rows of the same name, and the start position', () => {
  const rows = [large, stream('480p')];
  const gate = { kind: 'arming', position: 75, pending: [], armUntil: null, waitingTooLong: false } as const;
  const media = { imdbId: 'own:clip 1', type: 'series', title: 'A video without a season' };
  const params = lobbyStreamsParams(
    { ...NO_ROOM, gate, joinedInProgressAt: 9 },
    media,
    buildLobbyCandidates(rows, null, null, 'none')[1]!,
  );
  expect(params).toMatchObject({
    type: 'series',
    resumeTime: 75,
    launch: { kind: 'resume', chosenUrl: rows[1]!.url },
  });
  expect(findSavedRelease(rows, params.torrentTitle!, DEFAULT_SETTINGS)).toBe(rows[1]);
});

test('only a download skips the sources screen, and starts at the same position without naming a release', () => {
  const media = { imdbId: 'tt1', type: 'movie', title: 'Film' };
  const room = { ...NO_ROOM, joinedInProgressAt: 9 };
  const saved = stream('1080p', { url: 'file:///saved.mp4' });
  const [download, other] = [saved, large].map((row) => {
    const [candidate] = buildLobbyCandidates([row], null, null, 'none');
    return lobbyDownloadParams(lobbyStreamsParams(room, media, candidate!), candidate!, { videoPlayerEngine: 'auto' });
  });
  expect(download).toMatchObject({ id: 'tt1', uri: saved.url, resumeTime: 9 });
  expect(download).not.toHaveProperty('torrentTitle');
  expect(other).toBeNull();
});

test.each([
  [2500, [3, 2, 1], 2500],
  [-1, [], 0],
  [60_000, [60, 59, 58, 57, 56, 55, 54, 53], 8005],
])('a start in %i ms counts %j and hands over after %i ms', (inMs, numbers, afterMs) => {
  vi.useFakeTimers({ now: 0 });
  const seen = { numbers: [] as number[], ends: [] as number[] };
  runCountdown({
    clock: { ...systemClock, now: () => Date.now() },
    remainingMs: () => inMs - Date.now(),
    show: (seconds) => seen.numbers.push(seconds),
    onEnd: () => seen.ends.push(Date.now()),
  });
  vi.runAllTimers();
  expect(seen).toEqual({ numbers, ends: [afterMs] });
});

type Reply = [status: number, type?: string] | 'fails';
test.each<[Reply[], string]>([
  [[[200]], 'ready'],
  [[[405], [206, 'video/mp4']], 'ready'],
  [['fails', [200, 'application/vnd.apple.mpegURL']], 'ready'],
  [[[200, 'TEXT/HTML; charset=utf-8']], 'unavailable'],
  [[[200, 'application/json']], 'unavailable'],
  [[[403], [200]], 'ready'],
  [[[403], [403]], 'unavailable'],
  [['fails', 'fails'], 'unavailable'],
])('a file host that responds with %j is %s', async (replies, verdict) => {
  const left = [...replies];
  const open = async () => {
    const reply = left.shift()!;
    if (reply === 'fails') throw new Error('no answer');
    const headers: Record<string, string> = reply[1] ? { 'content-type': reply[1] } : {};
    return { status: reply[0], url: '', headers, close() {} };
  };
  expect(await probeStreamUrl('HTTPS://films.test/a', {}, open)).toBe(verdict);
});
