import { expect, test } from 'vitest';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import type { DialogRequest } from '#/ui/dialogs/KinzoDialog';
import { createSimulatedTime } from '../../../../tests/simulation/simulatedTime';
import type { TrackerCatchUpOffer } from '../trackerCatchUp';
import { TRACKERS, type TrackerId, type TrackerStatus } from '../trackerRegistry';
import type { TrackerPinPoll, TrackerPinStart } from '../trackerServices';
import { formatRelativeTime } from './syncedAgo';
import { createTrackerPageStore } from './trackerPageStore';
import { pollFirstImport } from './trackerPolling';

const connected = { configured: true, connected: true, enabled: true } as TrackerStatus;

function open(id: TrackerId, pin: Partial<TrackerPinStart> | Error = {}) {
  const { clock, pass } = createSimulatedTime(Date.parse('2026-03-10T12:00:00Z'));
  const start = clock.now();
  const storage = createStorage(createMemoryStore());
  const dialogs: DialogRequest[] = [];
  /** The time of each poll, in seconds after the start. */
  const polls: number[] = [];
  const world = {
    status: null as TrackerStatus | null,
    poll: { status: 'pending' } as TrackerPinPoll,
    offer: { available: true, movies: 1 } as TrackerCatchUpOffer,
    opened: [] as string[],
    isBlocked: false,
    sent: 0,
    /** `loadStatus` waits for this promise. */
    loading: Promise.resolve(),
  };
  const create = () =>
    createTrackerPageStore({
      info: TRACKERS[id],
      profileId: 'p1',
      storage,
      clock,
      service: {
        startOAuth: async () => ({ authorizationUrl: 'https://tracker.example/allow' }),
        async startPin() {
          if (pin instanceof Error) throw pin;
          return { userCode: 'ABCDE', verificationUrl: 'https://tracker.example/pin', ...pin };
        },
        async pollPin() {
          polls.push((clock.now() - start) / 1000);
          return world.poll;
        },
      },
      tracker: {
        async loadStatus() {
          polls.push((clock.now() - start) / 1000);
          await world.loading;
          return world.status;
        },
        loadLibrary: async () => null,
      },
      catchUp: {
        read: async () => world.offer,
        async send() {
          world.sent += 1;
        },
      },
      async openLink(address) {
        if (world.isBlocked) throw new Error('The browser did not open the address');
        world.opened.push(address);
      },
      showDialog: (request) => void dialogs.push(request),
    });
  const page = create();
  const close = page.open();
  return { page, create, close, pass, clock, world, dialogs, polls, state: page.store.getState };
}

test('a code is polled at the interval that the tracker requests, until it expires or the page closes', async () => {
  const { page, close, pass, polls, world, state } = open('simkl', { interval: 2, expiresIn: 30 });
  await page.connect();
  polls.length = 0;
  await pass(10_000);
  world.poll = { status: 'pending', slowDown: true };
  await pass(15_000);
  expect(polls).toEqual([5, 10, 15, 25]);
  world.poll = { status: 'pending' };
  await pass(34_000);
  expect(state().hasCodeExpired).toBe(false);
  await pass(20_000);
  expect(state().hasCodeExpired).toBe(true);
  const before = polls.length;
  await pass(300_000);
  expect(polls).toHaveLength(before);

  await page.connect();
  expect(state()).toMatchObject({ hasCodeExpired: false, pin: { userCode: 'ABCDE' } });
  close();
  await pass(60_000);
  expect(polls).toHaveLength(before);
});

test('an accepted code stays on the page until the new status has loaded', async () => {
  const { page, pass, world, state } = open('simkl');
  let respond = () => {};
  world.loading = new Promise((resolve) => (respond = resolve));
  await page.connect();
  world.poll = { status: 'connected' };
  await pass(5000);
  expect(state().pin).not.toBeNull();
  respond();
  await pass(0);
  expect(state().pin).toBeNull();
});

test('if no code is available, the browser opens; if that fails too, the first error is shown', async () => {
  const { page, pass, world, dialogs } = open('simkl', new Error('No codes today'));
  await page.connect();
  expect(world.opened).toEqual(['https://tracker.example/allow']);
  world.isBlocked = true;
  const connecting = page.connect();
  await pass(0);
  dialogs.at(-1)?.actions?.at(-1)?.onPress?.();
  await connecting;
  expect(dialogs).toMatchObject([
    { title: 'Continue in your browser' },
    { title: 'Continue in your browser', actions: [{ label: 'Cancel' }, { label: 'Open Simkl' }] },
    { title: 'Could not start connection', message: 'No codes today' },
  ]);
});

test.each(['pindle', 'simkl'] as const)(
  'polling for an approval of %s in the browser ends after three minutes',
  async (id) => {
    const { page, pass, world, state } = open(id, new Error('No codes today'));
    await page.connect();
    await pass(177_000);
    expect(state().isWaitingForApproval).toBe(true);
    await pass(3000);
    expect(state()).toMatchObject({ isWaitingForApproval: false, sawNoApproval: true });

    await page.connect();
    expect(state().sawNoApproval).toBe(false);
    world.status = connected;
    await pass(3000);
    expect(state()).toMatchObject({ isWaitingForApproval: false, sawNoApproval: false });
  },
);

test('the first import is polled twenty times at most', async () => {
  const { clock, pass } = createSimulatedTime(0);
  let asked = 0;
  const results: (TrackerStatus | null)[] = [connected, null];
  pollFirstImport(clock, async () => results[asked++] ?? null);
  await pass(60_000);
  expect(asked).toBe(2);
  pollFirstImport(clock, async () => {
    asked += 1;
    return connected;
  });
  await pass(300_000);
  expect(asked).toBe(22);
});

test('after an account is linked, a dialog offers the catch-up once, and the page still does later', async () => {
  const { page, create, world, dialogs, state } = open('simkl');
  await page.followLink(true);
  expect([state().offer, dialogs]).toEqual([world.offer, []]);

  await page.connect();
  await page.followLink(false);
  await page.followLink(true);
  expect(dialogs).toMatchObject([{ title: 'Bring Simkl up to date' }]);
  dialogs[0]?.actions?.[0]?.onPress?.();

  const later = create();
  await later.connect();
  await later.followLink(true);
  expect(dialogs).toHaveLength(1);
  await Promise.all([later.sendCatchUp(), later.sendCatchUp()]);
  expect([world.sent, later.store.getState().isSent]).toEqual([1, true]);
});

test.each([
  [-5000, 'just now'],
  [59_000, 'just now'],
  [59 * 60_000, '59m ago'],
  [60 * 60_000, '1h ago'],
  [47 * 3_600_000, '1d ago'],
])('%d ms ago is "%s"', (ms, words) => {
  const now = Date.parse('2026-03-10T12:00:00Z');
  expect(formatRelativeTime(new Date(now - ms).toISOString(), now)).toBe(words);
});
