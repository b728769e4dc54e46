import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStorage } from '#/core/storage';
import type { AppStateValue } from '#/platform/device/appState';
import type { NativeModules } from '#/platform/device/nativeModules';
import { createMemoryStore } from '#/platform/storage/store';
import { createFakeBackend, FAKE_BASE_URL } from '../../../tests/support/fakeBackend';
import { compactStack } from './compactStack';
import { createTelemetry } from './telemetry';
import type { TelemetryServices } from './telemetryTypes';

const START = Date.UTC(2026, 0, 1);

function startApp(changed: Partial<TelemetryServices> = {}, stored: Record<string, unknown> = {}) {
  const accept = () => ({ status: 204 });
  const backend = createFakeBackend({
    'POST /telemetry/event': accept,
    'POST /telemetry/launch': accept,
    'POST /telemetry/start': accept,
    'POST /telemetry/playback-error': accept,
  });
  const storage = createStorage(createMemoryStore());
  for (const [key, value] of Object.entries(stored)) storage.setJSON(key, value);
  let fail: (error: unknown) => void = () => {};
  const network = { isConnected: true, isWifi: true };
  const telemetry = createTelemetry({
    baseURL: FAKE_BASE_URL,
    http: backend.http,
    storage,
    device: { model: 'Phone', osVersion: '15', platformVersion: 35, appVersion: '2.0.0', isDevelopmentBuild: false },
    native: {},
    readNetwork: async () => network,
    appState: (): AppStateValue => 'active',
    onUncaughtError(listener) {
      fail = listener;
    },
    now: Date.now,
    ...changed,
  });
  return {
    telemetry,
    backend,
    storage,
    network,
    fail: (error: unknown) => fail(error),
    events: () => backend.sentTo('/telemetry/event').map(({ body }) => body as Record<string, string>),
  };
}

const settle = () => vi.advanceTimersByTimeAsync(0);

beforeEach(() => void vi.useFakeTimers({ now: START }));
afterEach(() => void vi.useRealTimers());

test('a report contains its details and common context, but no secrets', async () => {
  const { telemetry, backend, events } = startApp({}, { telemetry_version_record: { v: '1.9.0' } });
  vi.advanceTimersByTime(61_000);
  telemetry.reportError({
    category: 'sync',
    errorType: 'push_failed',
    errorCode: 'x'.repeat(100),
    message: 'POST https://user:pass@host.example/p?token=1 by jo@mail.example from /home/jo/film.mkv',
    context: 'addon=a password=hunter2',
  });
  await settle();
  expect(events()).toEqual([
    {
      platform: 'mobile',
      os: 'android',
      appVersion: '2.0.0',
      deviceModel: 'Phone',
      osVersion: 'android 15',
      sessionId: expect.any(String),
      category: 'sync',
      errorType: 'push_failed',
      errorCode: 'x'.repeat(80),
      message: 'POST <url> by <email> from <path>',
      context: 'up_s=61 fg=1 prev=1.9.0 addon=a password=<redacted>',
    },
  ]);
  expect(backend.requests[0]?.headers).toEqual({ 'Content-Type': 'application/json' });
});

test('the previous version is reported for one day after an update', async () => {
  const { storage } = startApp({}, { telemetry_version_record: { v: '1.9.0' } });
  vi.setSystemTime(START + 86_400_000);
  const { telemetry, events } = startApp({}, { telemetry_version_record: storage.getJSON('telemetry_version_record') });
  telemetry.reportError({ category: 'other', errorType: 'x' });
  await settle();
  expect(events()[0]?.context).toBe('up_s=0 fg=1');
});

test('nothing is sent without consent', async () => {
  const crashes = { pending: vi.fn(), acknowledge: vi.fn(), setEnabled: vi.fn(), setScreen: vi.fn() };
  const stored = { settings_p1: { errorReportingEnabled: false } };
  const { telemetry, backend, storage, fail } = startApp({ native: { KinzoNativeCrash: crashes } }, stored);
  storage.setItem('activeProfileId', 'p1');
  telemetry.applyStoredTelemetryConsent();
  telemetry.installCrashReporter();
  await telemetry.flushPendingNativeCrashes();
  fail(new Error('broken'));
  telemetry.reportError({ category: 'api', errorType: 'network' });
  telemetry.reportOperationFailure('addon', 'query', { type: 'timeout', code: 'dns' });
  telemetry.reportFriendsFailure('load', { network: true });
  telemetry.reportPlaybackError({ errorType: 'stall' });
  telemetry.reportPlaybackStarted('mpv');
  await settle();
  expect(backend.requests).toEqual([]);
  expect(crashes.setEnabled).toHaveBeenCalledWith(false);
  expect(crashes.pending).not.toHaveBeenCalled();
});

test('an uncaught error is reported once, and ten at most per run', async () => {
  const { telemetry, events, fail } = startApp();
  telemetry.installCrashReporter();
  for (let index = 0; index < 12; index++) {
    fail(new TypeError(`number ${index}`));
    fail(new TypeError(`number ${index}`));
  }
  await settle();
  expect(events()).toHaveLength(10);
  expect(events()[0]).toMatchObject({
    category: 'crash',
    errorType: 'uncaught',
    errorCode: 'TypeError',
    message: 'number 0',
  });
});

test('withdrawing consent while the network is checked stops a report without counting it', async () => {
  const { telemetry, events } = startApp();
  const fail = () => telemetry.reportOperationFailure('sync', 'pull', { type: 'http', code: '500' });
  fail();
  telemetry.setPlaybackTelemetryDisabled(true);
  await settle();
  expect(events()).toEqual([]);
  telemetry.setPlaybackTelemetryDisabled(false);
  fail();
  await settle();
  expect(events()).toHaveLength(1);
});

test('an operation that fails offline is reported when it fails again online', async () => {
  const { telemetry, network, events } = startApp();
  const report = (addon: string) =>
    telemetry.reportOperationFailure(
      'addon',
      'stream_query',
      { type: 'http', code: '503' },
      `addon=${addon} ms=${Math.random()}`,
    );
  network.isConnected = false;
  report('a');
  await settle();
  expect(events()).toEqual([]);
  network.isConnected = true;
  report('a');
  report('a');
  await settle();
  expect(events()).toMatchObject([{ errorType: 'stream_query_http_503', errorCode: '503', message: '503' }]);
  for (let index = 0; index < 30; index++) report(`b${index}`);
  await settle();
  expect(events()).toHaveLength(20);
});

test('ten recorded crashes are sent per start, and stay recorded until they have arrived', async () => {
  let pending = Array.from({ length: 12 }, (_, index) => ({
    id: String(index),
    errorType: 'SIGSEGV',
    message: 'at 10.0.0.1',
    appVersion: '1.9.0',
    occurredAt: START,
    context: 'pss=512MB foo sig=11',
  }));
  const KinzoNativeCrash: NativeModules['KinzoNativeCrash'] = {
    pending: async () => pending,
    acknowledge: async (id) => {
      pending = pending.filter((record) => record.id !== id);
    },
    setEnabled: () => {},
    setScreen: () => {},
  };
  const { telemetry, backend, events } = startApp({ native: { KinzoNativeCrash } });
  let failures = 1;
  backend.handlers['POST /telemetry/event'] = () => ({ status: failures-- > 0 ? 503 : 204 });
  await telemetry.flushPendingNativeCrashes();
  expect(pending.map(({ id }) => id)).toEqual(['0', '10', '11']);
  expect(events()[0]).toMatchObject({
    errorCode: 'native-android',
    appVersion: '1.9.0',
    message: 'at [x]',
    context: 'crashedBuild=1.9.0 reportedBy=2.0.0 occurredAt=2026-01-01T00:00:00.000Z pss=512MB sig=11',
  });
  expect(backend.sentTo('/telemetry/launch')).toHaveLength(1);
});

test('a developer build only logs what it would send to the production backend', async () => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const { telemetry, backend } = startApp({
    productionURL: FAKE_BASE_URL,
    native: { KinzoDolbyVision: { isDebugBuild: true } },
  });
  telemetry.reportError({ category: 'other', errorType: 'x' });
  telemetry.reportAppLaunch();
  telemetry.reportPlaybackStarted('mpv');
  await settle();
  expect(backend.requests).toEqual([]);
  expect(log.mock.calls.map(([line]) => line.split(' {')[0])).toEqual(['KinzoTelemetry would send /telemetry/event']);
  log.mockRestore();
});

test('feedback contains the latest screens and steps', () => {
  const { telemetry } = startApp();
  for (const name of ['', 'Home', 'Home', 'Details', 'Home']) telemetry.setCrashScreen(name);
  expect(
    telemetry.feedbackDiagnostics({ attempt: 'play(resume)', playback: '', addonSummary: '2 add-ons' }),
  ).toMatchObject({
    osVersion: '15',
    screen: 'Home',
    breadcrumbs: ['screen Home', 'screen Details', 'screen Home', 'play(resume)', '2 add-ons'],
  });
});

test.each([
  ['no frames here', undefined],
  [
    'TypeError: x\n    at open (https://host.example/assets/app.js:1:2)\n    at /home/jo/kinzo/main.js:3:4\n  at C:\\Users\\jo\\x.js:5:6',
    'open (app.js:1:2)\nmain.js:3:4\nx.js:5:6',
  ],
  ['play@https://host.example/app.js:1:2\n@app.js:3:4', 'play (app.js:1:2)\n<anonymous> (app.js:3:4)'],
  [
    Array.from({ length: 30 }, (_, line) => `at f (a.js:${line})`).join('\n'),
    expect.stringMatching(/^(?:.+\n){11}.+$/),
  ],
])('a compact stack has names and positions, but no directories', (stack, expected) => {
  expect(compactStack(stack)).toEqual(expected);
});
