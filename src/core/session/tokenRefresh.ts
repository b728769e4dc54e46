import { getOrCreateSyncDeviceId } from '#/core/deviceId';
import { type AppStateValue, onAppStateChange } from '#/platform/device/appState';
import type { Unsubscribe } from '#/platform/subscription';
import { type TokenStore, tokenStore } from './tokenStore';

/** Tokens are renewed this long before they expire. */
const MARGIN_MS = 300_000;
/** Devices spread their renewals over this time, so that they don't all reach the backend at once. */
const SPREAD_MS = 120_000;

/** The token's expiry time in seconds since the epoch. */
export function decodeExp(token: string): number | null {
  try {
    const payload = (token.split('.')[1] ?? '').replace(/-/g, '+').replace(/_/g, '/');
    const bytes = Uint8Array.from(atob(payload), (character) => character.charCodeAt(0));
    const { exp } = JSON.parse(new TextDecoder().decode(bytes)) as { exp?: unknown };
    return typeof exp === 'number' ? exp : null;
  } catch {
    return null;
  }
}

function isTokenStale(token: string | null, now = Date.now()): boolean {
  const exp = token ? decodeExp(token) : null;
  return exp === null || exp * 1000 - now < MARGIN_MS;
}

export function deviceJitterMs(deviceId: string): number {
  let hash = 0;
  for (let index = 0; index < deviceId.length; index++) {
    hash = (Math.imul(hash, 31) + deviceId.charCodeAt(index)) >>> 0;
  }
  return hash % SPREAD_MS;
}

interface TokenRefreshServices {
  tokens: Pick<TokenStore, 'getAccessToken' | 'hasStoredSession' | 'tryRefreshToken'>;
  deviceId(): string;
  onAppStateChange(listener: (state: AppStateValue) => void): Unsubscribe;
}

/** Renews the access token before it expires: by a timer, and when the app returns to the foreground. */
export function createTokenRefresh({ tokens, deviceId, onAppStateChange }: TokenRefreshServices) {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function scheduleProactiveRefresh(): void {
    clearTimeout(timer);
    const token = tokens.getAccessToken();
    const exp = token ? decodeExp(token) : null;
    if (exp === null) return;
    const delay = Math.max(0, exp * 1000 - Date.now() - MARGIN_MS) + deviceJitterMs(deviceId());
    timer = setTimeout(tokens.tryRefreshToken, delay);
  }

  async function restoreSession(): Promise<boolean> {
    if (!(await tokens.hasStoredSession()) || !(await tokens.tryRefreshToken())) return false;
    scheduleProactiveRefresh();
    return true;
  }

  /** An access token for the sync socket. Renews it if it expires soon or `wasRefused`. */
  async function freshAccessToken(wasRefused = false): Promise<string | null> {
    const isGood = !wasRefused && !isTokenStale(tokens.getAccessToken());
    return isGood || (await restoreSession()) ? tokens.getAccessToken() : null;
  }

  function startForegroundRefresh(): Unsubscribe {
    const end = onAppStateChange((state) => {
      if (state === 'active' && isTokenStale(tokens.getAccessToken())) void restoreSession();
    });
    scheduleProactiveRefresh();
    return () => {
      end();
      clearTimeout(timer);
    };
  }

  return { scheduleProactiveRefresh, restoreSession, freshAccessToken, startForegroundRefresh };
}

export const { restoreSession, freshAccessToken, startForegroundRefresh } = createTokenRefresh({
  tokens: tokenStore,
  deviceId: getOrCreateSyncDeviceId,
  onAppStateChange,
});
