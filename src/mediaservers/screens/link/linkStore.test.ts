import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { systemClock } from '#/core/clock';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { MediaServerError } from '../../client/mediaServerError';
import { readHandoffRequest } from '../../handoff/handoffText';
import { HandoffRouteMissing } from '../../handoff/mediaServerHandoff';
import { TooManyServersError } from '../../registry/serverLinks';
import { createLinkStore, type LinkServices } from './linkStore';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const HOME = 'http://192.168.1.20:8096';
const AWAY = 'https://media.example.com';
const NAMED = 'http://nas:8096';
const MOVED = 'http://192.168.1.30:8096';
const PLAIN = 'http://media.example.com';
const GONE = 'https://old.example.com';
const AUTH = { token: 'token', userId: 'u1', userName: 'Ada', serverId: 's1' };
const ENTRY: MediaServerEntry = {
  id: 'e1',
  type: 'jellyfin',
  name: 'Old',
  address: HOME,
  serverId: 's1',
  userName: 'ada',
};
const answering = (serverId: string) =>
  ({ flavor: 'jellyfin', version: '10.9.0', serverName: 'Den', serverId }) as const;

function setUp(entry?: MediaServerEntry, changes: Partial<LinkServices> = {}) {
  const client = {
    quickConnectEnabled: vi.fn(async () => true),
    publicUsers: async () => [],
    authenticateByName: async () => AUTH,
    quickConnectInitiate: async () => ({ secret: 'secret', code: '123456' }),
    quickConnectApproved: vi.fn(async () => false),
    authenticateWithQuickConnect: async () => AUTH,
  };
  const handoff = {
    handoffAvailable: vi.fn(() => true),
    createHandoffRequest: vi.fn(async () => ({ requestId: 'r1', expiresAt: Date.now() + 60_000 })),
    pollHandoff: vi.fn(async () => readHandoffRequest({ status: 'pending' })),
    openHandoff: async () => JSON.stringify({ ...AUTH, serverId: 'another' }),
    cancelHandoff: vi.fn(async () => {}),
  };
  const spies = {
    saveLink: vi.fn(async () => {}),
    onLinked: vi.fn(),
    showToast: vi.fn(),
    linkClient: vi.fn(() => client),
  };
  const link = createLinkStore(
    { flavor: 'jellyfin', entry },
    {
      ...spies,
      clock: { ...systemClock, now: () => Date.now() },
      handoff,
      deviceName: 'Phone',
      newId: () => 'new',
      detectServer: async () => answering('s1'),
      probeAddress: async () => 'OFFLINE',
      report() {},
      entries: () => [],
      confirmPlainHttp: async () => true,
      hasAccount: () => true,
      ...changes,
    },
  );
  const reach = async (address = HOME) => {
    await link.continueWith(address);
    return link.store.getState().server!;
  };
  return { ...spies, link, client, handoff, reach, state: link.store.getState };
}

test('linking the same server and user again keeps the settings', async () => {
  const linked = { ...ENTRY, enabled: false as const, hiddenViews: ['v'], awayAddress: AWAY };
  const { link, reach, saveLink, onLinked } = setUp(undefined, { entries: () => [linked] });
  await link.signInByPassword(await reach('192.168.1.20:8096/web'), ' ada ', 'x');
  expect(saveLink).toHaveBeenCalledWith(
    { ...linked, name: 'Den', userId: 'u1', userName: 'Ada' },
    { token: 'token', userId: 'u1', deviceId: 'new' },
  );
  expect(onLinked).toHaveBeenCalledWith('e1');
});

test.each([
  ['from outside', ENTRY, AWAY, [HOME, AWAY]],
  ['at home', { ...ENTRY, address: AWAY }, HOME, [HOME, AWAY]],
  ['at home, by name', { ...ENTRY, address: AWAY }, NAMED, [NAMED, AWAY]],
  ['at home, linked outside first', { ...ENTRY, address: AWAY, awayAddress: HOME }, HOME, [AWAY, HOME]],
  ['at home, by another name', ENTRY, NAMED, [HOME, NAMED]],
  ['at home, by host name instead of IP address', { ...ENTRY, awayAddress: AWAY }, NAMED, [NAMED, AWAY]],
  ['at home, by IP address instead of host name', { ...ENTRY, address: NAMED, awayAddress: AWAY }, HOME, [HOME, AWAY]],
  ['from outside, linked by name', { ...ENTRY, address: NAMED }, AWAY, [NAMED, AWAY]],
  ['outside that supports https by now', { ...ENTRY, address: PLAIN }, AWAY, [AWAY, undefined]],
  ['at a new address', ENTRY, MOVED, [MOVED, undefined]],
  ['at a new address, linked outside first', { ...ENTRY, address: AWAY, awayAddress: HOME }, MOVED, [MOVED, AWAY]],
  ['that does not respond at the typed address', { ...ENTRY, awayAddress: AWAY }, GONE, [HOME, AWAY]],
])('a sign-in to a server %s keeps the address that other devices need', async (_, entry, typed, addresses) => {
  const saved: unknown[] = [];
  const saveLink = async ({ address, awayAddress }: MediaServerEntry) => void saved.push([address, awayAddress]);
  const detectServer: LinkServices['detectServer'] = async (address) =>
    address === GONE ? { error: 'OFFLINE' } : answering('s1');
  const { link, reach } = setUp(entry, { saveLink, detectServer });
  await link.signInByPassword(await reach(typed), 'ada', 'x');
  expect(saved).toEqual([addresses]);
});

test('a ninth server is refused with a message', async () => {
  const { link, reach, state, onLinked } = setUp(undefined, {
    saveLink: () => Promise.reject(new TooManyServersError()),
  });
  await link.signInByPassword(await reach(), 'ada', 'x');
  expect(state().error).toContain('8 servers');
  expect(onLinked).not.toHaveBeenCalled();
});

test('a different server at the home address gets no password: the away address is used, or none', async () => {
  const detectServer = async (address: string) => answering(address === AWAY ? 's1' : 'stranger');
  const away = setUp({ ...ENTRY, awayAddress: AWAY }, { detectServer });
  expect(await away.reach()).toMatchObject({ address: HOME, away: AWAY });
  expect(away.linkClient.mock.calls).toEqual([['jellyfin', AWAY, 'new']]);
  const homeOnly = setUp(ENTRY, { detectServer });
  expect(await homeOnly.reach()).toBeNull();
  expect(homeOnly.state().error).toContain('different server');
});

test('plain http over the internet needs a confirmation until it is accepted, and at home never', async () => {
  const confirmPlainHttp = vi.fn(async () => true).mockResolvedValueOnce(false);
  const reach = (address: string) => setUp(undefined, { confirmPlainHttp }).reach(address);
  await reach(HOME);
  expect(await reach('http://example.com')).toBeNull();
  await reach('http://example.com');
  expect(await reach('http://example.com')).not.toBeNull();
  expect(confirmPlainHttp).toHaveBeenCalledTimes(2);
});

test.each([
  ['without https', 'media.example.com', 'OFFLINE', 'OFFLINE', PLAIN],
  ['without https, typed with it,', AWAY, 'OFFLINE', 'OFFLINE', undefined],
  ['with an untrusted certificate', 'media.example.com', 'OFFLINE', 'TLS', undefined],
  ['that is starting', 'media.example.com', 'STARTING', 'OFFLINE', undefined],
] as const)('a server %s is only reached over http after the question', async (_, typed, error, reason, address) => {
  const confirmPlainHttp = vi.fn(async () => true);
  const detectServer: LinkServices['detectServer'] = async (asked) => (asked === PLAIN ? answering('s1') : { error });
  const { reach } = setUp(undefined, { detectServer, probeAddress: async () => reason, confirmPlainHttp });
  expect((await reach(typed))?.address).toBe(address);
  expect(confirmPlainHttp).toHaveBeenCalledTimes(address ? 1 : 0);
});

test('an untrusted certificate is reported without waiting for http', async () => {
  const detectServer: LinkServices['detectServer'] = async (asked) =>
    asked === PLAIN ? new Promise<never>(() => {}) : { error: 'OFFLINE' };
  const { link, state } = setUp(undefined, { detectServer, probeAddress: async () => 'TLS' });
  void link.continueWith('media.example.com');
  await vi.advanceTimersByTimeAsync(0);
  expect(state().error).toContain('certificate');
});

test.each([
  [new MediaServerError('NOT_FOUND', 404), 3000],
  [new MediaServerError('STARTING', 503), 300_000],
  [new MediaServerError('OFFLINE'), 300_000],
])('Quick Connect with the failure %s ends after %d ms', async (failure, ms) => {
  const { link, reach, state, client } = setUp();
  client.quickConnectApproved.mockRejectedValue(failure);
  void link.startQuickConnect(await reach());
  await vi.advanceTimersByTimeAsync(ms - 1);
  expect(state().waiting).toEqual({ kind: 'quick', code: '123456' });
  await vi.advanceTimersByTimeAsync(1);
  expect(state()).toMatchObject({ waiting: null, busy: null, error: expect.stringContaining('expired') });
});

test('a cancelled attempt links nothing and does not end the next one', async () => {
  const { link, reach, state, client, handoff, saveLink } = setUp(ENTRY);
  const server = await reach();
  let approve = (_: boolean) => {};
  client.quickConnectApproved.mockReturnValueOnce(new Promise((resolve) => (approve = resolve)));
  void link.startHandoff(server);
  await vi.advanceTimersByTimeAsync(2000);
  link.cancel();
  void link.startQuickConnect(server);
  approve(true);
  await vi.advanceTimersByTimeAsync(4000);
  expect(saveLink).not.toHaveBeenCalled();
  expect(handoff.cancelHandoff).toHaveBeenCalledOnce();
  expect(state()).toMatchObject({ busy: 'quick', waiting: { kind: 'quick' } });
});

test.each([
  ['is denied', { status: 'denied' }, 2000],
  ['is a sign-in to another server', { status: 'approved', approverPublicKey: 'k', iv: 'i', ciphertext: 'c' }, 2000],
  ['runs out', { status: 'pending' }, 62_000],
])('a hand-off that %s is not approved', async (_, answer, ms) => {
  const { link, reach, state, handoff, saveLink } = setUp(ENTRY);
  handoff.pollHandoff.mockResolvedValue(readHandoffRequest(answer));
  void link.startHandoff(await reach());
  await vi.advanceTimersByTimeAsync(ms);
  expect(state().error).toContain('Not approved');
  expect(saveLink).not.toHaveBeenCalled();
  expect(handoff.cancelHandoff).toHaveBeenCalledOnce();
});

test('an approved hand-off shows a toast', async () => {
  const { link, reach, client, showToast } = setUp(ENTRY);
  client.quickConnectApproved.mockResolvedValue(true);
  void link.startHandoff(await reach());
  await vi.advanceTimersByTimeAsync(2000);
  expect(showToast).toHaveBeenCalledExactlyOnceWith('Signed in.');
});

test.each([
  ['an account and Quick Connect', true, true, true],
  ['no account, and so no other device to ask', false, true, false],
  ['Quick Connect switched off', true, false, false],
])('with %s', async (_, hasAccount, hasQuickConnect, isOffered) => {
  const { reach, state, client } = setUp(ENTRY, { hasAccount: () => hasAccount });
  client.quickConnectEnabled.mockResolvedValue(hasQuickConnect);
  void reach();
  await vi.advanceTimersByTimeAsync(0);
  expect(state().offersHandoff).toBe(isOffered);
});

test('if the backend has no hand-offs, the button disappears, and the next page starts Quick Connect itself', async () => {
  const first = setUp(ENTRY);
  first.handoff.createHandoffRequest.mockRejectedValue(new HandoffRouteMissing());
  const server = await first.reach();
  first.handoff.handoffAvailable.mockReturnValue(false);
  await first.link.startHandoff(server);
  expect(first.state()).toMatchObject({ offersHandoff: false, error: undefined });
  const next = setUp(ENTRY, { handoff: first.handoff });
  void next.reach();
  await vi.advanceTimersByTimeAsync(0);
  expect(next.state().waiting?.kind).toBe('quick');
});
