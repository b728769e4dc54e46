import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { getRequestListener } from '@hono/node-server';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { createTelemetry } from '#/core/reports/telemetry';
import { createApiClient } from '#/core/requests/apiClient';
import { createApiFailureReporter } from '#/core/requests/apiFailure';
import { settingsFrom } from '#/core/settings/profileSettings';
import { createSettingsSync } from '#/core/settings/settingsSync';
import { createStorage } from '#/core/storage';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import { createBackend } from '../../../backend/backend';
import { type BackendClient, backendClient } from '../../../tests/backend';
import { directHttp } from '../../../tests/support/directHttp';
import { createAuthService } from './authService';
import { createTokenStore } from './tokenStore';

const backend = createBackend({ sendMail: () => {}, withTestControls: true });
const server = createServer(getRequestListener(backend.app.fetch));
let testControls: BackendClient;

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  testControls = backendClient(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
});
beforeEach(() => testControls.reset());
afterAll(async () => {
  server.close();
  await backend.close();
});

/** The core services of one device, connected as in the app. */
function createDevice() {
  const storage = createStorage(createMemoryStore());
  const parts = { storage, baseURL: testControls.address, http: directHttp };
  const tokens = createTokenStore({ ...parts, secureStore: createMemorySecureStore() });
  const readNetwork = async () => ({ isConnected: true, isWifi: true });
  const telemetry = createTelemetry({
    ...parts,
    device: deviceInfo,
    native: {},
    readNetwork,
    appState: () => 'active',
    onUncaughtError: () => {},
    now: Date.now,
  });
  const reportFailure = createApiFailureReporter({ ...parts, readNetwork, report: telemetry.reportError });
  const api = createApiClient({ ...parts, tokens, reportFailure, onProfileGone: () => {} });
  const restore = async () => (await tokens.tryRefreshToken()) !== null;
  const auth = createAuthService({ api, tokens, storage, restore });
  return { storage, tokens, telemetry, api, auth, settings: createSettingsSync(api, () => 411) };
}

let accounts = 0;
const newcomer = () => {
  accounts += 1;
  return { email: `core${accounts}@kinzo.test`, username: `core${accounts}`, password: 'Password1', profileName: 'Jo' };
};

test('an account from registration to deletion', async () => {
  const { auth, storage } = createDevice();
  const { email, password, ...rest } = newcomer();
  const { user } = await auth.register({ email, password, ...rest });
  expect(user).toMatchObject({ email, emailVerified: false });
  await expect(auth.verifyEmail('000000')).rejects.toMatchObject({
    response: { data: { error: 'Invalid or expired verification code' } },
  });
  await auth.verifyEmail(await testControls.lastCode(email));
  expect((await auth.getProfile()).emailVerified).toBe(true);
  expect(await auth.resendVerification()).toMatchObject({ alreadyVerified: true });
  await auth.logout();
  expect([auth.isAuthenticated(), await auth.hasStoredSession(), storage.getItem('user')]).toEqual([
    false,
    false,
    null,
  ]);

  await expect(auth.login({ email, password: 'wrong' })).rejects.toMatchObject({
    response: { data: { error: 'Invalid email or password' } },
  });
  await auth.login({ email, password });
  await expect(auth.deleteAccount('wrong')).rejects.toMatchObject({ code: 'ERR_BAD_STATUS' });
  expect(auth.isAuthenticated()).toBe(true);
  await auth.deleteAccount(password);
  await expect(auth.login({ email, password })).rejects.toMatchObject({ code: 'ERR_BAD_STATUS' });
});

test('an expired token is renewed once for several requests, and a session ended elsewhere is over', async () => {
  const { auth, api, tokens } = createDevice();
  const details = newcomer();
  await auth.register(details);
  await testControls.advanceClock(2 * 3_600_000);
  await Promise.all(Array.from({ length: 6 }, () => api.get('/user/profile')));
  const refreshes = (await testControls.requests()).filter(({ path }) => path === '/auth/refresh');
  expect(refreshes).toHaveLength(1);

  const other = createDevice();
  await other.auth.login(details);
  expect(await other.auth.logoutAll()).toBe(true);
  await expect(api.get('/user/profile')).rejects.toMatchObject({ response: { status: 401 } });
  expect(await tokens.hasStoredSession()).toBe(false);
});

test('settings are synced to other devices, except for those that stay on the device', async () => {
  const [phone, tablet] = [createDevice(), createDevice()];
  const details = newcomer();
  await phone.auth.register(details);
  await tablet.auth.login(details);
  const { profiles } = (await phone.api.get('/profiles')).data as unknown as { profiles: { id: string }[] };
  const id = profiles[0]?.id ?? '';
  expect(await tablet.settings.pullSettings(id)).toBeNull();
  await phone.settings.pushSettings(settingsFrom({ autoPlay: true, nightMode: true }), id, ['autoPlay']);
  const pulled = await tablet.settings.pullSettings(id);
  expect(pulled).toMatchObject({ autoPlay: true, subtitleLayout: { phone: { sizePercent: 100 } } });
  expect(pulled).not.toHaveProperty('nightMode');
});

test('failures are reported without personal data, and not at all if the user has turned reports off', async () => {
  async function failALot(isReporting: boolean): Promise<string[]> {
    const { auth, api, telemetry, tokens } = createDevice();
    const details = newcomer();
    await auth.register(details);
    telemetry.setPlaybackTelemetryDisabled(!isReporting);
    const secrets = [details.email, tokens.getAccessToken() ?? '', testControls.address, '/home/jo/film.mkv'];
    for (const path of ['/user/profile', '/user/library/tt0111161', `/user/history/${details.email}`]) {
      await testControls.planResponse({ path, status: 500 });
      await expect(api.get(path)).rejects.toMatchObject({ response: { status: 500 } });
    }
    const message = `cannot play ${secrets.join(' ')}`;
    telemetry.reportError({ category: 'other', errorType: 'x', message, stack: `at f (${message})`, context: message });
    return secrets;
  }

  await failALot(false);
  const secrets = await failALot(true);
  await expect.poll(testControls.telemetry).toHaveLength(4);
  const sent = JSON.stringify(await testControls.telemetry());
  expect(secrets.filter((secret) => sent.includes(secret))).toEqual([]);
});
