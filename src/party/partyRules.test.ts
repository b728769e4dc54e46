import { expect, test } from 'vitest';
import { metahubPosterUrl } from '#/cards/artwork/imageAddresses';
import { createSimulatedTime } from '../../tests/simulation/simulatedTime';
import { decodeFriendsSnapshot, mergeFriendsSnapshot } from './friendsCache/friendsCacheCodec';
import type { WireChatMessage } from './partyProtocol';
import { classifyFriendInput, formatFriendCode, showFriendCodeCharsLine } from './rules/friendCodes';
import { shareablePoster } from './rules/shareablePoster';
import { gateAfterSnapshot, type StartGate } from './rules/startGate';
import { createPartyClock } from './service/partyClock';
import type { Send } from './service/partySocket';
import { normalizeChat } from './state/partyChat';
import { decideDrift } from './timing/partyDrift';
import { createLatencyEstimator, createSeekSincePlayTracker, steadyLatencyMs } from './timing/partyLatency';
import { initialStuckState, stallRecoveryAheadSec, stepStuck } from './timing/partyStall';
import { partyGateWaitingLabel } from './timing/partyTiming';
import { clockOffsetFromSamples } from './timing/serverTime';
import { type LobbyActionState, lobbyPrimaryAction } from './watchPartySetup';

test.each([
  [' abcd 2345 ', 'code', false, 'ABCD-2345'],
  ['ab-cd-23', 'party', false, 'ab-cd-23'],
  ['ABCD1234', 'name', true, 'ABCD-1234'],
  ['Oliver', 'name', false, 'Oliver'],
  ['abcd!23', 'name', false, 'abcd!23'],
  ['', 'empty', false, ''],
])('"%s" is read as %s', (typed, kind, isMistyped, formatted) => {
  const read = [classifyFriendInput(typed).kind, showFriendCodeCharsLine(typed), formatFriendCode(typed)];
  expect(read).toEqual([kind, isMistyped, formatted]);
});

test('the friends cache keeps valid, lasting fields, and a patch changes only its own', () => {
  const friend = { userId: 'u', username: 'ben', friendshipId: 'f' };
  const live = { ...friend, isOnline: true, activities: [{}], hostedParty: {}, avatar: { color: '', icon: 'x' } };
  const first = mergeFriendsSnapshot('{broken', { friends: [null, { userId: 'half' }, live], code: 'ABCD2345' });
  const second = mergeFriendsSnapshot(first, { blocked: [friend], friends: null });
  expect(decodeFriendsSnapshot(second)).toEqual({
    friends: [{ ...friend, isOnline: false, activities: [] }],
    requests: [],
    sent: [],
    blocked: [{ userId: 'u', username: 'ben' }],
    code: 'ABCD2345',
  });
  expect(JSON.parse(mergeFriendsSnapshot(second, { friends: [], code: null }))).toMatchObject({
    v: 1,
    friends: [],
    code: null,
  });
  expect(decodeFriendsSnapshot('[]')).toBeNull();
});

const loading: StartGate = { kind: 'arming', position: 0, pending: [], armUntil: null, waitingTooLong: true };
const startAt = (time: number): StartGate => ({
  kind: 'starting',
  startAt: time,
  position: 0,
  reason: 'start',
  isReleased: false,
});
test.each<[Parameters<typeof gateAfterSnapshot>[0], StartGate, StartGate]>([
  [{ arming: { position: 0, pending: [] }, scheduledStart: { startAt: 20, position: 0 } }, loading, loading],
  [{ scheduledStart: { startAt: 20, position: 0 } }, loading, startAt(20)],
  [{ scheduledStart: { startAt: 10, position: 0 } }, loading, { kind: 'open' }],
  [{}, startAt(20), startAt(20)],
])('a snapshot %j at the time 10', (room, before, after) => {
  expect(gateAfterSnapshot(room, before, 10)).toEqual(after);
});

test.each([
  ['joined', 'ben joined'],
  [undefined, 'Words of the backend'],
  ['toString', 'Words of the backend'],
])('a message of the event %s reads "%s"', (event, read) => {
  const message = { userId: 'u', username: 'ben', text: 'Words of the backend', kind: 'system', event };
  expect(normalizeChat(message as WireChatMessage, 0).text).toBe(read);
});

test('the fastest valid sample sets the clock', () => {
  const samples = [
    { send: 0, recv: 100, serverTs: 700 },
    { send: 300, recv: 340, serverTs: 990 },
    { send: 500, recv: 499, serverTs: 5 },
  ];
  expect([clockOffsetFromSamples(samples), clockOffsetFromSamples([])]).toEqual([670, null]);
});

test('the clock is right again soon after a sleep that was too short to lose the connection', async () => {
  const { clock, pass } = createSimulatedTime(1000);
  let sleptMs = 0;
  const send = (_event: string, _deviceTime: unknown, respond: (result: unknown) => void) =>
    clock.after(40, () => respond({ serverTs: clock.now() - 20 }));
  const { serverNow, startResync } = createPartyClock(
    { clock, monotonicNow: () => clock.now() - sleptMs },
    { send: send as unknown as Send, isConnected: () => true },
  );
  startResync();
  await pass(70_000);
  sleptMs = 9000;
  await pass(300);
  expect(serverNow()).toBe(clock.now());
});

test.each([
  [2, 1, true, 'seek'],
  [-1.2, 1, false, 'seek'],
  [-1.2, 1, true, 1.05],
  [0.1, 1, false, 1],
  [0.1, 0.95, false, 0.95],
  [-0.08, 0.95, false, 1],
  [-0.02, 1.05, false, 1],
  [Number.NaN, 1, false, 'none'],
])('a drift of %d at the rate %d', (drift, currentRate, recentSeek, expected) => {
  const decision = decideDrift({ drift, currentRate, recentSeek });
  expect(decision.kind === 'rate' ? decision.rate : decision.kind).toBe(expected);
});

test('latency is estimated only from steady ticks and plausible values', () => {
  const command = { commandAt: 0, fromPosition: 100 };
  const { latency, prev } = steadyLatencyMs({ ...command, prev: null, tick: { at: 400, position: 100.2 } });
  expect(latency).toBeNull();
  expect(steadyLatencyMs({ ...command, prev, tick: { at: 650, position: 100.45 } }).latency).toBe(200);
  expect(steadyLatencyMs({ ...command, prev, tick: { at: 900, position: 100.3 } }).latency).toBeNull();
  const estimator = createLatencyEstimator(300, 1500);
  expect([1800, 2100, -1, Number.NaN, 100].map(estimator.add)).toEqual([true, false, false, false, true]);
  expect(estimator.estimate()).toBe(800);
});

test('a short drift after a pause is no seek, a later jump is', () => {
  const tracker = createSeekSincePlayTracker();
  const seen = [10, 10.1, 10.7, 11].map((position, index) => {
    tracker.observe(position, index === 0);
    return tracker.seekedSincePlay();
  });
  expect(seen).toEqual([false, false, false, true]);
});

test('a frozen picture is stuck after 1.5 s and free after a second of movement', () => {
  let state = initialStuckState(0, 10);
  const stuckAt = [];
  for (let now = 250; now <= 4000; now += 250) {
    state = stepStuck(state, { now, position: 10 + Math.max(0, now - 2000) / 1000, shouldPlay: true });
    if (state.stuck) stuckAt.push(now);
  }
  expect([stuckAt[0], stuckAt.at(-1)]).toEqual([1500, 3000]);
  expect([0, 1, 3, 10].map(stallRecoveryAheadSec)).toEqual([2, 2, 8, 20]);
});

test.each([
  [['me'], 'Getting ready…'],
  [['gone'], 'Waiting for the others to finish loading…'],
  [['b', 'me', 'a'], 'Waiting for B and A…'],
  [['a', 'b', 'c'], 'Waiting for A, B and 1 more…'],
])('the gate waits for %j', (pending, label) => {
  const members = ['a', 'b', 'c', 'me'].map((userId) => ({ userId, username: userId.toUpperCase() }));
  expect(partyGateWaitingLabel(pending, members, 'me')).toBe(label);
});

test.each<[Partial<LobbyActionState>, string, boolean, string]>([
  [{ isHost: true, guestCount: 3, readyGuestCount: 1 }, 'Start party', true, '2 of 4 ready'],
  [{ isHost: true, guestCount: 1, joinedInProgress: true }, 'Start party', true, 'The party is already playing.'],
  [{ isHost: true, hostHasSource: false }, 'Start party', false, 'Pick a source to start.'],
  [{ iAmReady: true }, 'Not ready', true, 'Waiting for the host to start.'],
  [{ joinedInProgress: true }, 'Getting your source ready…', false, 'The party is already playing.'],
])("the lobby's button for %j", (given, label, enabled, note) => {
  const usual = { isHost: false, hostHasSource: true, guestCount: 0, readyGuestCount: 0 };
  const action = lobbyPrimaryAction({
    ...usual,
    joinedInProgress: false,
    sourceReady: false,
    iAmReady: false,
    ...given,
  });
  expect(action).toMatchObject({ label, enabled, note });
});

const PUBLIC_POSTER = 'https://image.tmdb.org/t/p/w500/1.jpg';

test.each([
  ['a public service', 'own:1', PUBLIC_POSTER, PUBLIC_POSTER],
  ['any other host, which may need a key', 'own:1', 'https://posters.test/12345678/1.jpg', undefined],
  [
    'any other host, for a film with an IMDb id',
    'tt0000001',
    'https://posters.test/1.jpg',
    metahubPosterUrl('tt0000001'),
  ],
])('friends and party members get a public poster or none: one from %s', (_, imdbId, poster, shared) => {
  expect(shareablePoster({ imdbId, poster })).toBe(shared);
});
