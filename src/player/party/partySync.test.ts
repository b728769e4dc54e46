import { beforeEach, expect, test, vi } from 'vitest';
import { createSimulatedParty, type PartyDeviceOptions } from '../../../tests/simulation/simulatedParty';

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}));

const FAR: PartyDeviceOptions = { delayMs: 200, jitterMs: 60 };

const SECOND_EPISODE = { imdbId: 'tt1', type: 'series', title: 'Film', season: 1, episode: 2 };

async function atTheGate(devices: [PartyDeviceOptions?, PartyDeviceOptions?] = [FAR, FAR], seed = 1) {
  const world = createSimulatedParty(seed);
  const { host, guest, code } = await world.lobby(devices);
  host.state().emitStartAt(100);
  await world.pass(600);
  // The guest's player opens at another position, as if resumed from the guest's own history.
  const [a, b] = [host.openPlayer(100), guest.openPlayer(900)];
  return { ...world, host, guest, code, a, b, distance: () => Math.abs(a.film.position - b.film.position) };
}

async function watching(...given: Parameters<typeof atTheGate>) {
  const party = await atTheGate(...given);
  await party.pass(12_000);
  return party;
}

test.each<[string, PartyDeviceOptions, PartyDeviceOptions]>([
  ['near by', {}, {}],
  ['far apart, one clock a minute ahead', FAR, { ...FAR, clockAheadMs: 60_000 }],
  ['on different engines', { ...FAR, clockAheadMs: -60_000 }, { engine: 'mpv', seekMs: 700, startMs: 90 }],
])('two players %s are within 250 ms after the start, a seek and a pause', async (_, one, other) => {
  for (let seed = 1; seed <= 8; seed++) {
    const { pass, a, b, distance } = await atTheGate([one, other], seed);
    const counted = new Set<number | null>();
    while (a.film.position < 100.7) {
      counted.add(b.status().countdown);
      await pass(100);
    }
    expect([...counted]).toEqual([null, 3, 2, 1]);
    expect(distance()).toBeLessThan(0.25);

    // The host is still correcting its position after the start, which must not undo this seek.
    a.transport.seekTo(2000);
    await pass(5000);
    expect(a.film.position).toBeGreaterThan(2000.5);
    expect(distance()).toBeLessThan(0.25);

    await pass(5000 + seed * 230);
    b.transport.togglePlay();
    await pass(1200);
    expect([a.isPaused(), b.isPaused()]).toEqual([true, true]);
    await pass(8000);
    b.transport.togglePlay();
    await pass(2500);
    expect([a.isPaused(), b.isPaused()]).toEqual([false, false]);
    expect(distance()).toBeLessThan(0.25);
  }
});

test('a pause right after a seek is kept, though the start after the seek is announced only then', async () => {
  for (const [delayMs, waitMs] of [
    [150, 200],
    [300, 100],
    [500, 900],
    [700, 1300],
  ] as const) {
    const { pass, a, b } = await watching([{ delayMs }, { delayMs }]);
    a.transport.seekTo(2000);
    await pass(waitMs);
    a.transport.togglePlay();
    await pass(8000);
    expect([a.isPaused(), b.isPaused()]).toEqual([true, true]);
    expect(b.film.position).toBeCloseTo(a.film.position, 0);
  }
});

test('a host who starts late after several seeks does not pause the guests', async () => {
  const { pass, a, b, distance } = await watching([{ ...FAR, timersLateMs: 400 }, FAR]);
  for (let round = 1; round <= 12; round++) {
    for (let seek = 0; seek < 5; seek++) {
      a.transport.seekTo(round * 300 + seek * 10);
      await pass(1300);
    }
    await pass(2000);
    expect([a.isPaused(), b.isPaused()]).toEqual([false, false]);
    await pass(3000 + round * 170);
    expect(distance()).toBeLessThan(0.25);
  }
});

test('a host who rejoins the running party gets the current position, whenever they open the film', async () => {
  const { pass, answered, arrive, host, code, a, b } = await watching();
  a.close();
  host.setNetwork(false);
  const back = arrive('anna');
  await pass(3000);
  await answered(back.state().joinRoom(code));
  const distance = () => Math.abs(back.state().getFilmPosition()! - b.film.position);
  await pass(50_000);
  expect(distance()).toBeLessThan(1);
  b.transport.togglePlay();
  await pass(50_000);
  expect(distance()).toBeLessThan(1);
});

test('a guest’s pause or play is kept when the host receives it only after reconnecting', async () => {
  const { pass, host, a, b, distance } = await watching();
  host.setNetwork(false);
  await pass(1000);
  b.transport.togglePlay();
  await pass(8000);
  const { position } = b.film;
  host.setNetwork(true);
  await pass(10_000);
  expect([a.isPaused(), b.isPaused(), b.film.position]).toEqual([true, true, position]);
  expect(distance()).toBeLessThan(0.25);

  host.setNetwork(false);
  await pass(1000);
  b.transport.togglePlay();
  await pass(8000);
  host.setNetwork(true);
  await pass(10_000);
  expect([a.isPaused(), b.isPaused()]).toEqual([false, false]);
  expect(distance()).toBeLessThan(0.25);
});

test('a host whose computer was offline for nine minutes jumps to the others, who do not jump back', async () => {
  const { pass, host, a, b, distance } = await watching();
  host.setNetwork(false);
  a.film.starved = true;
  await pass(540_000);
  const { position } = b.film;
  a.film.starved = false;
  host.setNetwork(true);
  await pass(15_000);
  expect([a.isPaused(), b.isPaused(), b.film.position > position + 8]).toEqual([false, false, true]);
  expect(distance()).toBeLessThan(0.25);
});

test('a host whose computer has slept past the end of the film resumes at the old position', async () => {
  const { pass, host, guest, a, b } = await watching([
    { ...FAR, duration: 400 },
    { ...FAR, duration: 400 },
  ]);
  host.state().emitHostDuration(400);
  await pass(1000);
  const { position } = a.film;
  host.setNetwork(false);
  a.film.starved = true;
  await pass(400_000);
  b.close();
  guest.state().setScreen('lobby');
  a.film.starved = false;
  host.setNetwork(true);
  await pass(15_000);
  expect(a.film.position).toBeGreaterThan(position + 5);
  expect(a.film.position).toBeLessThan(position + 20);
});

test('a film that runs 1 % slow is kept in sync without a seek, and reported once', async () => {
  const { pass, b, guest, distance } = await watching([FAR, { ...FAR, pace: 0.99 }]);
  const { seeks } = b.film;
  for (let second = 0; second < 400; second++) {
    await pass(1000);
    expect(distance()).toBeLessThan(0.25);
  }
  expect(b.film.seeks).toBe(seeks);
  expect(guest.reports).toEqual([
    expect.stringMatching(/^party_start role=guest engine=exoplayer ready_ms=\d+ start_skew_ms=-?\d+ /),
    expect.stringMatching(/^party_sync drift_p50_ms=\d+ drift_max_ms=\d+ nudges=[1-9]\d* seeks=0 stalls=0$/),
  ]);
});

test('the room waits for a member who stalls, but not forever', async () => {
  const { pass, a, b, distance } = await watching();
  b.film.starved = true;
  await pass(6000);
  expect([a.isPaused(), a.status().stalledUserIds]).toEqual([true, ['ben']]);
  b.film.starved = false;
  await pass(4000);
  expect([a.isPaused(), b.isPaused(), a.status().stalledUserIds]).toEqual([false, false, []]);
  expect(distance()).toBeLessThan(0.25);

  await pass(5000);
  b.film.starved = true;
  await pass(36_000);
  expect(a.isPaused()).toBe(false);
});

test('the room waits for a host whose film ran out of data offline, without jumping back again and again', async () => {
  const { pass, host, a, b, distance } = await watching();
  host.setNetwork(false);
  await pass(5000);
  a.film.starved = true;
  await pass(15_000);
  const { seeks } = b.film;
  host.setNetwork(true);
  await pass(10_000);
  const { position } = b.film;
  await pass(15_000);
  expect([b.isPaused(), b.film.position, b.film.seeks - seeks]).toEqual([true, position, 1]);
  a.film.starved = false;
  await pass(5000);
  expect([a.isPaused(), b.isPaused()]).toEqual([false, false]);
  expect(distance()).toBeLessThan(0.25);
});

test('a host who loses the connection while the room waits for a guest plays on, also the second time', async () => {
  const { pass, host, a, b } = await watching();
  b.film.starved = true;
  await pass(4000);
  host.setNetwork(false);
  await pass(200);
  host.setNetwork(true);
  await pass(2400);
  expect([a.isPaused(), a.status().stalledUserIds]).toEqual([true, ['ben']]);
  const { position } = a.film;
  host.setNetwork(false);
  b.film.starved = false;
  await pass(10_000);
  expect(a.film.position).toBeGreaterThan(position + 7);
});

test('a guest who is offline for some seconds while the room waits for the host keeps waiting', async () => {
  const { pass, guest, a, b } = await watching();
  a.film.starved = true;
  await pass(4000);
  const { position } = b.film;
  guest.setNetwork(false);
  await pass(5000);
  expect([b.isPaused(), b.film.position]).toEqual([true, position]);
});

test('a stalled guest who changes networks holds up the room only until the film has loaded', async () => {
  const { pass, guest, a, b } = await watching();
  b.film.starved = true;
  await pass(4000);
  guest.switchNetwork();
  await pass(7000);
  expect(a.isPaused()).toBe(true);
  b.film.starved = false;
  await pass(3000);
  expect([a.isPaused(), b.isPaused()]).toEqual([false, false]);
});

test('a film that stalls while its device rejoins holds up the room only until it has loaded', async () => {
  for (const stallsEarlierMs of [200, 300, 400, 500]) {
    const { pass, guest, a, b } = await watching();
    b.film.starved = true;
    await pass(stallsEarlierMs);
    guest.switchNetwork();
    await pass(6000);
    b.film.starved = false;
    await pass(4000);
    expect([a.isPaused(), b.isPaused()]).toEqual([false, false]);
  }
});

test('the room waits again for a member on a slow line whose film stutters', async () => {
  const { pass, a, b } = await watching([{}, { delayMs: 300 }], 7);
  for (const [standsMs, playsMs] of [
    [3000, 1000],
    [2500, 1400],
    [8000, 0],
  ] as const) {
    b.film.starved = true;
    await pass(standsMs);
    b.film.starved = playsMs === 0;
    await pass(playsMs);
  }
  expect([a.isPaused(), a.status().stalledUserIds]).toEqual([true, ['ben']]);
});

test('a member who joins while the others load starts with them', async () => {
  const { pass, arrive, answered, code, host, a, b } = await atTheGate();
  b.film.starved = true;
  const cleo = arrive('cleo', FAR);
  await answered(cleo.state().joinRoom(code));
  expect([cleo.state().gate.kind, cleo.state().screen]).toEqual(['arming', 'lobby']);
  await pass(2000);
  const c = cleo.openPlayer();
  b.film.starved = false;
  while (host.state().gate.kind === 'arming') await pass(100);
  await pass(5000);
  expect([a, b, c].map(({ film }) => film.position > 101)).toEqual([true, true, true]);
  expect(Math.abs(a.film.position - c.film.position)).toBeLessThan(0.25);
});

test('a guest outside the lobby is notified of the start, does not delay it, and can still start with the others', async () => {
  const { pass, lobby } = createSimulatedParty();
  const { host, guest } = await lobby([FAR, FAR]);
  guest.state().setScreen('elsewhere');
  await pass(1000);
  expect(host.state().participants[1]).toMatchObject({ userId: 'ben', present: false });
  host.state().emitStartAt(100);
  await pass(600);
  expect([host.state().gate, guest.shown]).toMatchObject([{ pending: ['anna'] }, ['starting: Film']]);

  guest.state().setScreen('lobby');
  expect(guest.shown.at(-1)).toBe('no longer starting');
  const [a, b] = [host.openPlayer(100), guest.openPlayer()];
  await pass(600);
  expect(host.state().gate).toMatchObject({ pending: expect.arrayContaining(['ben']) });
  await pass(9000);
  expect(a.film.position).toBeGreaterThan(102);
  expect(Math.abs(a.film.position - b.film.position)).toBeLessThan(0.25);
});

test('the next episode waits for a guest whose source takes long, and not for the player of the one before', async () => {
  const { pass, host, guest, a, b } = await watching();
  a.close();
  const next = host.openPlayer(0, 2);
  host.state().emitMediaChange(SECOND_EPISODE, 0);
  await pass(8000);
  expect([host.state().gate, next.film.position, b.isPaused()]).toMatchObject([{ pending: ['ben'] }, 0, true]);
  b.close();
  const follower = guest.openPlayer();
  await pass(8000);
  expect(next.film.position).toBeGreaterThan(1);
  expect(Math.abs(next.film.position - follower.film.position)).toBeLessThan(0.25);
});

test.each([
  ['everybody loads', atTheGate, true],
  ['a guest catches up', watching, false],
])('a host who switches episodes while %s keeps the position there', async (_, begin, isStarved) => {
  const { pass, host, guest, a, b } = await begin();
  b.film.starved = true;
  await pass(6000);
  a.close();
  const next = host.openPlayer(500, 2);
  await pass(1000);
  b.film.starved = isStarved;
  await pass(3000);
  const left = next.film.position;
  expect([left >= 500, left < 504]).toEqual([true, true]);

  host.state().emitMediaChange(SECOND_EPISODE, left);
  await pass(150);
  expect(Math.abs(next.film.position - left)).toBeLessThan(0.2);
  await pass(850);
  b.close();
  const follower = guest.openPlayer();
  await pass(9000);
  expect(next.film.position - left).toBeGreaterThan(1);
  expect(Math.abs(next.film.position - follower.film.position)).toBeLessThan(0.25);
});

test('the gate waits for a member who does not get ready, until the host starts without them', async () => {
  const { pass, a, b, host, guest, distance } = await atTheGate();
  b.film.starved = true;
  await pass(16_000);
  expect(host.state().gate).toMatchObject({ pending: ['ben'], waitingTooLong: true });
  expect(a.film.position).toBe(100);
  host.state().forceStart();
  await pass(10_000);
  expect(guest.reports[0]).toMatch(/^party_not_ready role=guest engine=exoplayer stage=opening why=released/);
  b.film.starved = false;
  await pass(15_000);
  expect(a.film.position).toBeGreaterThan(115);
  expect(distance()).toBeLessThan(0.25);
});

type Party = Awaited<ReturnType<typeof atTheGate>>;

test.each<[string, () => Promise<Party>, (party: Party) => unknown]>([
  ['the host seeks', watching, ({ a }) => a.transport.seekTo(3000)],
  ['the gate opens', atTheGate, () => {}],
  [
    'a hold ends',
    async () => {
      const party = await watching();
      party.a.film.starved = true;
      await party.pass(4000);
      return party;
    },
    ({ a }) => Object.assign(a.film, { starved: false }),
  ],
])('a guest who is away for 20 s while %s gets back in sync', async (_, begin, meanwhile) => {
  const party = await begin();
  const { pass, guest, a, b, distance } = party;
  guest.setNetwork(false);
  meanwhile(party);
  await pass(20_000);
  expect(guest.state().connectionLost).toBe(true);
  guest.setNetwork(true);
  await pass(15_000);
  expect([guest.state().connectionLost, a.isPaused(), b.isPaused()]).toEqual([false, false, false]);
  expect(distance()).toBeLessThan(0.25);
});

test('a paused guest jumps to where the host has sought while the guest was disconnected', async () => {
  const { pass, guest, a, b } = await watching();
  a.transport.togglePlay();
  await pass(3000);
  guest.setNetwork(false);
  a.transport.seekTo(2000);
  await pass(10_000);
  const { seeks } = b.film;
  guest.setNetwork(true);
  await pass(30_000);
  expect([a.isPaused(), b.isPaused(), b.film.seeks - seeks]).toEqual([true, true, 1]);
  expect(b.film.position).toBeCloseTo(a.film.position, 1);
});

test.each([
  ['', true],
  [', even if the host has left the film', false],
])(
  'a member who opens the player minutes after joining starts at the position of the room%s',
  async (_, hostWatches) => {
    const { pass, arrive, answered, code, a, b } = await watching();
    const late = arrive('cleo', FAR);
    await answered(late.state().joinRoom(code));
    expect(late.state().joinedInProgressAt).toBeCloseTo(a.film.position, -0.5);
    if (!hostWatches) a.close();
    await pass(200_000);
    const c = late.openPlayer();
    await pass(2500);
    expect(Math.abs(c.film.position - b.film.position)).toBeLessThan(0.25);
  },
);

test('a host who returns to the lobby goes on from a seek while paused, or with the episode chosen last', async () => {
  const { pass, host, a } = await watching();
  a.transport.togglePlay();
  await pass(1000);
  a.transport.seekTo(80);
  expect(host.state().getFilmPosition()).toBe(80);
  a.close();
  const next = host.openPlayer(500, 2);
  await pass(1700);
  const { position } = next.film;
  host.state().emitMediaChange(SECOND_EPISODE, position);
  expect(host.state().getFilmPosition()).toBe(position);
  await pass(5000);
  expect(host.state().getFilmPosition()).toBe(position);
});

test('once a film has run to its end, the next start begins at 0', async () => {
  const { pass, host, guest, a, b } = await watching();
  host.state().emitHostDuration(400);
  await pass(300_000);
  for (const player of [a, b]) player.close();
  for (const { state } of [host, guest]) state().setScreen('lobby');
  host.state().emitSourceUpdate({ tags: '4K' });
  await pass(1000);
  expect([host, guest].map(({ state }) => state().getFilmPosition())).toEqual([null, null]);
});

test('a start past the end of the film becomes one at its beginning', async () => {
  const { pass, host, a, b, distance } = await watching();
  host.state().emitStartAt(6000);
  await pass(15_000);
  expect([a.film.position > 1, a.film.position < 15, distance() < 0.25]).toEqual([true, true, true]);
  expect(b.isPaused()).toBe(false);
});

test('a party resumes at its position although the host’s source is only a short clip', async () => {
  const { pass, host, a, b } = await watching([{ ...FAR, duration: 30 }, FAR]);
  host.state().emitStartAt(2400);
  await pass(15_000);
  expect([b.film.position > 2401, b.film.position < 2415, b.isPaused()]).toEqual([true, true, false]);
  // Plays the clip again.
  a.transport.seekTo(0);
  await pass(10_000);
  expect([a.film.position > 5, b.film.position > 2411, b.isPaused()]).toEqual([true, true, false]);
});

test('a guest who opens the film while the room waits for another one waits too', async () => {
  const { pass, answered, arrive, code, a, b } = await watching();
  const late = arrive('carl');
  await pass(3000);
  await answered(late.state().joinRoom(code));
  b.film.starved = true;
  await pass(4000);
  const c = late.openPlayer();
  await pass(6000);
  expect([c.isPaused(), Math.abs(c.film.position - a.film.position) < 0.25]).toEqual([true, true]);
  b.film.starved = false;
  await pass(6000);
  expect([c.isPaused(), Math.abs(c.film.position - a.film.position) < 0.25]).toEqual([false, true]);
});

test('a guest whose shorter film is over stays at its end, and delays no start', async () => {
  const { pass, host, a, b, distance } = await watching([FAR, { ...FAR, duration: 110 }]);
  await pass(5000);
  const { seeks } = b.film;
  await pass(20_000);
  expect([b.film.position, b.film.seeks, b.status().correcting]).toEqual([110, seeks, false]);

  host.state().emitStartAt(200);
  await pass(10_000);
  expect(a.film.position).toBeGreaterThan(202);
  expect(b.film.position).toBe(110);
  a.transport.seekTo(50);
  await pass(8000);
  expect(distance()).toBeLessThan(0.25);
});

test('a guest who is in the lobby while the film runs can go in, until it is over', async () => {
  const { pass, arrive, answered, lobby } = createSimulatedParty();
  const { host, guest, code } = await lobby();
  host.state().emitStartAt(100);
  const { transport } = host.openPlayer(100);
  host.state().emitHostDuration(5400);
  await pass(3000);
  host.state().forceStart();
  await pass(10_000);
  expect(guest.state().joinedInProgressAt).toBeCloseTo(106, -1);

  transport.seekTo(5392);
  await pass(8000);
  const late = arrive('cleo');
  await answered(late.state().joinRoom(code));
  expect([guest.state().joinedInProgressAt, late.state().joinedInProgressAt]).toEqual([null, null]);

  host.state().setScreen('lobby');
  guest.state().emitPause(5399);
  guest.state().emitPlay(5399);
  await pass(500);
  expect(host.state().joinedInProgressAt).toBeNull();

  host.state().emitSourceUpdate({ tags: '4K' });
  await pass(100);
  const later = arrive('dora');
  await answered(later.state().joinRoom(code));
  expect(later.state().joinedInProgressAt).toBeNull();
});

test('a host who jumps to the end of the film stays there, and holds nobody back', async () => {
  const { pass, a, b } = await watching([{ ...FAR, duration: 400 }, FAR]);
  a.transport.seekTo(395);
  await pass(7000);
  const seeks = [a.film.seeks, b.film.seeks];
  await pass(15_000);
  expect([a.film.position, a.status().correcting]).toEqual([400, false]);
  expect([a.film.seeks, b.film.seeks], 'the guest, whose file is longer, watches on').toEqual(seeks);
});
