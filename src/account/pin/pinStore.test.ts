import { beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { createApiClient } from '#/core/requests/apiClient';
import type { AccountUser } from '#/core/session/authService';
import { createTokenStore } from '#/core/session/tokenStore';
import { clearUserScopedStorage } from '#/core/session/userScopedKeys';
import { createStorage, type KeyValueStorage } from '#/core/storage';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import {
  createFakeBackend,
  deferred,
  FAKE_BASE_URL,
  type FakeResponse,
  offline,
} from '../../../tests/support/fakeBackend';
import { createTestBackendOnline } from '../../../tests/support/testBackendOnline';
import { GUEST_PROFILE } from '../profileStore';
import { createPinResetThrottle, formatPinResetWait } from './pinResetThrottle';
import { createPinService, type PinProof } from './pinService';
import { createPinStore } from './pinStore';

const anna: AccountUser = { id: 'a', email: 'anna@kinzo.test', username: 'anna', emailVerified: true };
const main = { ...GUEST_PROFILE, id: 'main' };
const kid = { ...GUEST_PROFILE, id: 'kid', isKid: true };
const refused = (body: object) => ({ status: 403, body });

let now = 0;
beforeEach(() => {
  now = 1_000_000;
});

/** The store with an account that has the given PIN, on a fake backend. */
async function start({
  pin = '',
  active = main,
  storage = createStorage(createMemoryStore()),
  isAway = false,
}: {
  pin?: string;
  active?: typeof main;
  storage?: KeyValueStorage;
  isAway?: boolean;
} = {}) {
  const account = { pin, password: 'Secret1' };
  const change = ({ body }: { body: unknown }) => {
    const { pin: next = '', currentPin, accountPassword } = body as { pin?: string } & PinProof;
    const isProven = accountPassword ? accountPassword === account.password : (currentPin ?? '') === account.pin;
    const messageKey = 'api.errors.currentPinOrAccountPasswordIs';
    if (!isProven)
      return refused(accountPassword ? { error: 'Refused by the account' } : { messageKey, error: 'Required' });
    account.pin = next;
    return {};
  };
  const backend = createFakeBackend({
    'GET /profiles/pin': () => (isAway ? offline() : { body: { data: { hasPin: account.pin !== '' } } }),
    'POST /profiles/pin/verify': ({ body }) => ({
      body: { data: { valid: (body as { pin: string }).pin === account.pin } },
    }),
    'POST /profiles/pin': change,
    'DELETE /profiles/pin': change,
  });
  const parts = { storage, baseURL: FAKE_BASE_URL, http: backend.http };
  const tokens = createTokenStore({ ...parts, secureStore: createMemorySecureStore() });
  await tokens.setTokens({ accessToken: 'access', refreshToken: 'refresh' });
  const showMessage = vi.fn();
  let hearProfileSync = async () => {};
  const user = createStore<{ user: AccountUser | null }>(() => ({ user: anna }));
  const profiles = createStore(() => ({ profiles: [main, kid], activeProfile: active }));
  const pins = createPinStore({
    ...createTestBackendOnline().services,
    storage,
    service: createPinService(createApiClient({ ...parts, tokens, reportFailure: vi.fn(), onProfileGone: vi.fn() })),
    throttle: createPinResetThrottle(() => now),
    account: user,
    profiles,
    subscribeProfileSync(listener) {
      hearProfileSync = listener;
      return () => {};
    },
    showMessage,
  });
  pins.connect();
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  await settle();
  const typeIn = (dialog: { typeDigit(digit: string): void }) => async (digits: string) => {
    for (const digit of digits) dialog.typeDigit(digit);
    await settle();
  };
  return {
    ...pins,
    account,
    backend,
    user,
    showMessage,
    settle,
    hearProfileSync: () => hearProfileSync(),
    state: pins.store.getState,
    manage: typeIn(pins.manager),
    reply: typeIn(pins.question),
    shown: () => pins.manager.store.getState().manager,
  };
}

test('without a PIN everything may go ahead; with one only who types it', async () => {
  const { state, reply, question, account, backend, settle } = await start({ pin: '2468' });
  const asked = state().requirePin('To leave');
  await settle();
  await reply('13579');
  expect(question.store.getState()).toMatchObject({
    entry: '',
    error: 'Incorrect PIN. Try again.',
    reason: 'To leave',
  });
  backend.handlers['POST /profiles/pin/verify'] = () => offline();
  await reply('2468');
  expect(question.store.getState()).toMatchObject({ entry: '', error: 'Could not check the PIN. Try again.' });
  for (const [retryAfterSeconds, error] of [
    [undefined, 'Later'],
    [240, 'Too many attempts. Try again in 4 minutes.'],
  ]) {
    backend.handlers['POST /profiles/pin/verify'] = () => ({
      status: 429,
      body: { error: 'Later', retryAfterSeconds },
    });
    await reply('2468');
    expect(question.store.getState().error).toBe(error);
  }
  backend.handlers['POST /profiles/pin/verify'] = () => ({ body: { data: { valid: true } } });
  await reply('2468');
  await expect(asked).resolves.toBe(true);
  expect(question.store.getState().isAsked).toBe(false);

  const closed = state().requirePin();
  await settle();
  question.answer(false);
  await expect(closed).resolves.toBe(false);
  expect(account.pin).toBe('2468');
  const { state: other } = await start();
  await expect(other().requirePin()).resolves.toBe(true);
});

test('a PIN that is found right after its question was closed does not answer the next one', async () => {
  const { state, reply, question, backend, settle } = await start({ pin: '2468', active: kid });
  const late = deferred<FakeResponse>();
  backend.handlers['POST /profiles/pin/verify'] = () => late.promise;
  void state().requirePin();
  await settle();
  await reply('2468');
  question.answer(false);
  const asked = state().requirePin();
  await settle();
  late.resolve({ body: { data: { valid: true } } });
  await settle();
  expect(question.store.getState()).toMatchObject({ isAsked: true, isChecking: false });
  question.answer(false);
  await expect(asked).resolves.toBe(false);
});

test.each([
  ['no answer', () => offline()],
  ['a page', () => ({ isFromProxy: true, body: '<h1>Welcome to our Wi-Fi</h1>' })],
  ['an answer that does not tell', () => ({ body: { data: {} } })],
])(
  'with %s, what is not known is asked for when it is needed, and nothing goes ahead unchecked',
  async (_, silence) => {
    const { state, user, backend, showMessage, settle, question } = await start({ pin: '2468' });
    const respond = backend.handlers['GET /profiles/pin']!;
    backend.handlers['GET /profiles/pin'] = silence;
    user.setState({ user: { ...anna, id: 'b' } });
    await settle();
    expect(state().hasPin).toBeUndefined();
    await expect(state().requirePin()).resolves.toBe(false);
    expect(showMessage).toHaveBeenCalledExactlyOnceWith(
      "Couldn't check the parental PIN. Check your connection and try again.",
    );
    backend.handlers['GET /profiles/pin'] = respond;
    void state().requirePin();
    await settle();
    expect(question.store.getState().isAsked).toBe(true);
    user.setState({ user: null });
    expect(question.store.getState().isAsked).toBe(false);
    expect(state().hasPin).toBeUndefined();
  },
);

test('a PIN that another device sets holds here too, also when the news of it is missed', async () => {
  const { state, account, question, settle, hearProfileSync } = await start({ active: kid });
  expect(state().hasPin).toBe(false);
  account.pin = '2468';
  void state().requirePin('To leave');
  await settle();
  expect(question.store.getState().isAsked).toBe(true);
  account.pin = '';
  await hearProfileSync();
  expect(state().hasPin).toBe(false);
});

test('while the account is away its last answer counts: without a PIN nobody is locked in, with one it stays shut', async () => {
  const open = await start({ active: kid });
  open.backend.handlers['GET /profiles/pin'] = () => offline();
  await expect(open.state().requirePin('To leave')).resolves.toBe(true);
  expect(open.showMessage).not.toHaveBeenCalled();
  const shut = await start({ active: kid, pin: '2468' });
  shut.backend.handlers['GET /profiles/pin'] = () => offline();
  await expect(shut.state().requirePin('To leave')).resolves.toBe(false);
  expect(shut.showMessage).toHaveBeenCalledOnce();
});

test('after a restart without a network the last answer still counts, for that account alone', async () => {
  const storage = createStorage(createMemoryStore());
  await start({ storage });
  const open = await start({ storage, active: kid, isAway: true });
  await expect(open.state().requirePin('To leave')).resolves.toBe(true);
  await start({ storage, pin: '2468' });
  const shut = await start({ storage, active: kid, isAway: true });
  await expect(shut.state().requirePin('To leave')).resolves.toBe(false);

  await start({ storage });
  clearUserScopedStorage(storage);
  const other = await start({ storage, active: kid, isAway: true });
  await expect(other.state().requirePin('To leave')).resolves.toBe(false);
});

test('a PIN that is removed elsewhere while it is asked for is no longer needed', async () => {
  const { state, account, settle, hearProfileSync } = await start({ pin: '2468', active: kid });
  const asked = state().requirePin('To leave');
  await settle();
  account.pin = '';
  await hearProfileSync();
  await expect(asked).resolves.toBe(true);
});

test('an answer about the PIN that is older than a change of it is dropped', async () => {
  const late = deferred<FakeResponse>();
  const { state, user, backend, manage, settle } = await start();
  backend.handlers['GET /profiles/pin'] = () => late.promise;
  user.setState({ user: { ...anna, id: 'b' } });
  state().openPinManager();
  await manage('12341234');
  late.resolve({ body: { data: { hasPin: false } } });
  await settle();
  expect(state().hasPin).toBe(true);
});

test('a first PIN is typed twice, then changed and removed with the one before', async () => {
  const { state, manage, shown, account, manager, backend } = await start();
  state().openPinManager();
  await manage('12341235');
  expect(shown()).toMatchObject({ step: 'new', mode: 'set', entry: '', error: 'Those PINs did not match. Try again.' });
  expect(backend.sentTo('/profiles/pin')).toHaveLength(1);
  await manage('12341234');
  expect(shown()).toMatchObject({ step: 'menu', success: 'Parental PIN set.' });
  expect(state().hasPin).toBe(true);
  const [, sent] = backend.sentTo('/profiles/pin');
  expect(sent).toMatchObject({ method: 'POST', body: { pin: '1234' }, headers: { 'X-Profile-Id': 'main' } });

  manager.choose('change');
  await manage('9999' + '55555555');
  expect(shown()).toMatchObject({ step: 'current', entry: '', currentPin: '', error: 'Incorrect PIN. Try again.' });
  await manage('1234' + '55555555');
  expect(shown()).toMatchObject({ step: 'menu', success: 'Parental PIN updated.' });
  expect(account.pin).toBe('5555');

  manager.choose('remove');
  await manage('1234');
  expect(shown()).toMatchObject({ step: 'remove', entry: '', error: 'Incorrect PIN. Try again.' });
  await manage('5555');
  expect(shown()).toBeNull();
  expect(state().hasPin).toBe(false);
});

test('a change of the PIN whose answer is lost counts, at once or with the next press', async () => {
  const { state, manage, shown, account, manager, backend, settle } = await start();
  const change = backend.handlers['POST /profiles/pin']!;
  const verify = backend.handlers['POST /profiles/pin/verify']!;
  backend.handlers['POST /profiles/pin'] = async (request) => {
    const response = await change(request);
    return 'status' in response ? response : offline();
  };
  state().openPinManager();
  await manage('12341234');
  expect(shown()).toMatchObject({ step: 'menu', success: 'Parental PIN set.' });

  backend.handlers['POST /profiles/pin/verify'] = () => offline();
  manager.choose('change');
  await manage('1234' + '55555555');
  expect(shown()?.error).toBe("Couldn't reach Kinzo. Check your connection and try again.");
  backend.handlers['POST /profiles/pin/verify'] = verify;
  await manage('1234' + '55555555');
  expect(shown()).toMatchObject({ step: 'menu', success: 'Parental PIN updated.' });
  expect(account.pin).toBe('5555');

  // Another device sets the PIN.
  const other = await start();
  other.state().openPinManager();
  other.account.pin = '7777';
  await other.manage('12341234');
  await settle();
  expect(other.shown()?.step).toBe('menu');
});

test.each([
  ['typed', '2222', 'confirm'],
  ['refused', '22222222', 'new'],
])(
  'a PIN that proves to be set late is not reported as the success of another one that was %s',
  async (_, digits, step) => {
    const { state, manage, shown, account, backend, settle } = await start();
    const set = backend.handlers['POST /profiles/pin']!;
    const verify = backend.handlers['POST /profiles/pin/verify']!;
    const late = deferred<FakeResponse>();
    const checks = [offline, () => late.promise, verify];
    backend.handlers['POST /profiles/pin'] = async (request) => {
      await set(request);
      return offline();
    };
    backend.handlers['POST /profiles/pin/verify'] = (request) => checks.shift()!(request);
    state().openPinManager();
    await manage('11111111');
    backend.handlers['POST /profiles/pin'] = set;
    await manage(digits);
    expect(shown()?.step).toBe(step);
    late.resolve({ body: { data: { valid: true } } });
    await settle();
    expect([account.pin, shown()?.step, shown()?.success]).toEqual(['1111', 'menu', undefined]);
  },
);

test('a change that never reached the account costs no more guesses once that has said so', async () => {
  const { state, manage, manager, backend, settle, hearProfileSync } = await start({ pin: '1234' });
  backend.handlers['POST /profiles/pin'] = () => offline();
  state().openPinManager();
  manager.choose('change');
  await manage('1234' + '55555555');
  await settle();
  const guesses = () => backend.sentTo('/profiles/pin/verify').length;
  const before = guesses();
  for (let changes = 0; changes < 3; changes += 1) await hearProfileSync();
  expect(guesses()).toBe(before);
});

test('a kid may only use the account password, and a new PIN ends the matter', async () => {
  const { state, manage, shown, account, manager, showMessage } = await start({ pin: '2468', active: kid });
  state().openPinManager();
  expect(shown()).toBeNull();
  expect(showMessage).toHaveBeenCalledWith('Only a grown-up profile can set or change the parental PIN.');
  state().openPinReset();
  manager.continueWithPassword('newPin');
  expect(shown()).toMatchObject({ step: 'forgot', error: 'Enter your account password.' });
  manager.typePassword('Secret1');
  manager.continueWithPassword('newPin');
  await manage('11111111');
  expect(shown()).toBeNull();
  expect(account.pin).toBe('1111');
});

test('"Forgot PIN?" lets nobody through: it only opens the reset', async () => {
  const { state, question, shown, settle } = await start({ pin: '2468', active: kid });
  const asked = state().requirePin('To leave');
  await settle();
  question.forgot();
  await expect(asked).resolves.toBe(false);
  expect(shown()).toMatchObject({ step: 'forgot' });
});

test('from the third wrong password on, a reset has to wait', async () => {
  const { state, shown, manager, settle, backend } = await start({ pin: '2468' });
  state().openPinReset();
  const turnOff = async (password: string) => {
    manager.typePassword(password);
    manager.continueWithPassword('turnOff');
    await settle();
    return shown()?.error;
  };
  expect(await turnOff('wrong')).toBe('Refused by the account');
  backend.handlers['DELETE /profiles/pin'] = () => refused({});
  expect(await turnOff('wrong')).toBe('That password is not correct.');
  expect(await turnOff('wrong')).toBe('That password is not correct.');
  manager.close();
  state().openPinReset();
  expect(await turnOff('Secret1')).toBe('Too many attempts. Try again in 30 seconds.');
  now += 30_000;
  backend.handlers['DELETE /profiles/pin'] = () => ({});
  await turnOff('Secret1');
  expect(shown()).toBeNull();
  expect(state().hasPin).toBe(false);
});

test('a save that ends after the manager was closed still counts, and disturbs no later one', async () => {
  const { state, manage, shown, manager, backend, settle } = await start();
  const late = deferred<FakeResponse>();
  backend.handlers['POST /profiles/pin'] = () => late.promise;
  state().openPinManager();
  await manage('12341234');
  expect(shown()?.request).toBeTruthy();
  manager.close();
  state().openPinManager();
  await manage('56');
  late.resolve({});
  await settle();
  expect(state().hasPin).toBe(true);
  expect(shown()?.step).toBe('menu');
  expect(shown()?.success).toBeUndefined();
});

test('the locks grow to five minutes, and a success ends them', () => {
  const throttle = createPinResetThrottle(() => now);
  const locks = Array.from({ length: 8 }, () => {
    throttle.recordPinResetFailure();
    return throttle.pinResetLockRemainingMs() / 1000;
  });
  expect(locks).toEqual([0, 0, 30, 60, 120, 240, 300, 300]);
  throttle.resetPinResetThrottle();
  throttle.recordPinResetFailure();
  expect(throttle.pinResetLockRemainingMs()).toBe(0);
});

test.each([
  [1, '1 second'],
  [59_000, '59 seconds'],
  [59_001, '1 minute'],
  [61_000, '2 minutes'],
])('a wait of %i ms reads "%s"', (ms, text) => {
  expect(formatPinResetWait(ms)).toBe(text);
});
