import { storagePrefix } from '#/core/backendStorage';
import { API_BASE_URL } from '#/core/constants';
import { isBackendResponse } from '#/core/requests/backendResponse';
import { createSendRequest, RequestFailure } from '#/core/requests/requestClient';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { deviceInfo } from '#/platform/device/deviceInfo';
import type { HttpFunction } from '#/platform/http';
import { type SecureStore, secureStore } from '#/platform/storage/secureStore';
import { createListeners, type Unsubscribe } from '#/platform/subscription';

export interface AuthTokens {
  accessToken: string;
  refreshToken: string;
}

export const REFRESH_TOKEN_KEY = 'kinzo.refreshToken';
/** Keys of the tokens in earlier versions, which didn't use the secure store. */
const LEGACY_KEYS = ['accessToken', 'refreshToken'] as const;
const REFRESH_TIMEOUT_MS = 30_000;
const ACCOUNT_GONE = 'api.errors.userNotFound';

export function readTokens(value: unknown): AuthTokens | null {
  if (typeof value !== 'object' || value === null) return null;
  const { accessToken, refreshToken } = value as Record<string, unknown>;
  if (typeof accessToken !== 'string' || !accessToken || typeof refreshToken !== 'string' || !refreshToken) return null;
  return { accessToken, refreshToken };
}

export function clientHeaders(appVersion: string | undefined): Record<string, string> {
  return {
    'Content-Type': 'application/json',
    'X-Kinzo-Platform': 'android',
    ...(appVersion && { 'X-Kinzo-App-Version': appVersion }),
  };
}

interface TokenStoreServices {
  secureStore: SecureStore;
  /** Prefix of this backend's keys in the secure store. */
  keyPrefix?: string;
  storage: KeyValueStorage;
  baseURL: string;
  appVersion?: string;
  http?: HttpFunction;
}

/**
 * Holds the session's tokens: the access token in memory only, the refresh token in the secure store.
 *
 * Each sign-in and each sign-out begins a new session. A refresh from an earlier session changes nothing: it must
 * neither restore the old tokens nor end the new session.
 */
export function createTokenStore(services: TokenStoreServices) {
  const { secureStore, keyPrefix = '', storage, baseURL, appVersion, http } = services;
  const presenceChanged = createListeners<[boolean]>('apiClient', 'access-token listener');
  const send = createSendRequest({
    baseURL,
    headers: clientHeaders(appVersion),
    timeout: REFRESH_TIMEOUT_MS,
    isOwnResponse: isBackendResponse,
    ...(http && { http }),
  });
  const tokenKey = keyPrefix + REFRESH_TOKEN_KEY;
  let accessToken: string | null = null;
  let session = 0;
  /** Whether the backend refused the last refresh because the account no longer exists. */
  let isAccountGone = false;
  let refresh: Promise<string | null> | null = null;
  /** Error of the latest refresh. */
  let refreshFailure: unknown;
  /** Runs writes in order. Reads wait for them. */
  let writes: Promise<void> = Promise.resolve();

  function setAccessToken(token: string | null): void {
    const wasPresent = accessToken !== null;
    accessToken = token;
    if (wasPresent !== (token !== null)) presenceChanged.emit(token !== null);
  }

  function write(change: () => Promise<void>): Promise<void> {
    const written = writes.then(change);
    writes = written.catch(() => {});
    return written;
  }

  const readRefreshToken = () => writes.then(() => secureStore.get(tokenKey));

  const getRefreshToken = async (): Promise<string | null> => (await readRefreshToken().catch(() => null)) || null;

  function storeTokens(tokens: AuthTokens): Promise<void> {
    setAccessToken(tokens.accessToken);
    return write(async () => {
      try {
        await secureStore.set(tokenKey, tokens.refreshToken);
      } catch {
        console.warn('[apiClient] the refresh token could not be stored; the session lasts for this run');
      }
    });
  }

  function beginSession(): void {
    session += 1;
    refresh = null;
    isAccountGone = false;
  }

  function setTokens(tokens: AuthTokens): Promise<void> {
    beginSession();
    return storeTokens(tokens);
  }

  function clearTokens(): Promise<void> {
    beginSession();
    const removed = write(() => secureStore.remove(tokenKey).catch(() => {}));
    // Called last, since it notifies listeners, which mustn't find a stored session any more.
    setAccessToken(null);
    return removed;
  }

  async function requestTokens(): Promise<string | null> {
    const own = session;
    const refreshToken = await getRefreshToken();
    if (!refreshToken || own !== session) return null;
    refreshFailure = undefined;
    try {
      const response = await send({ method: 'POST', url: '/auth/refresh', body: { refreshToken } });
      if (own !== session) return null;
      const tokens = readTokens((response.data as { data?: { tokens?: unknown } } | null)?.data?.tokens);
      if (!tokens) return null;
      await storeTokens(tokens);
      return own === session ? tokens.accessToken : null;
    } catch (error) {
      refreshFailure = error;
      if (own === session && isAuthError(error)) {
        const cleared = clearTokens();
        isAccountGone = asRecord((error as RequestFailure).response?.data).messageKey === ACCOUNT_GONE;
        await cleared;
      }
      return null;
    }
  }

  /** Concurrent callers share one refresh. */
  function tryRefreshToken(): Promise<string | null> {
    if (refresh) return refresh;
    const own = requestTokens().finally(() => {
      if (refresh === own) refresh = null;
    });
    refresh = own;
    return own;
  }

  async function migrateLegacyTokens(): Promise<void> {
    const removeLegacy = () => {
      for (const key of LEGACY_KEYS) storage.removeItem(key);
    };
    const legacy = storage.getItem('refreshToken');
    if (!legacy || (await getRefreshToken())) return removeLegacy();
    try {
      await write(() => secureStore.set(tokenKey, legacy));
      if ((await secureStore.get(tokenKey)) === legacy) removeLegacy();
    } catch {
      console.warn('[apiClient] legacy token migration failed; will retry on next launch');
    }
  }

  return {
    getAccessToken: () => accessToken,
    /** Changes with each sign-in and sign-out, not with a refresh. */
    currentSession: () => session,
    setTokens,
    clearTokens,
    getRefreshToken,
    isAccountGone: () => isAccountGone,
    /** True if the secure store can't be read for now, since a missing token signs the user out. */
    hasStoredSession: () => readRefreshToken().then(Boolean, () => true),
    /** Calls `listener` when a token appears or disappears. */
    subscribeAccessToken: (listener: (isHeld: boolean) => void): Unsubscribe => presenceChanged.add(listener),
    tryRefreshToken,
    refreshFailure: () => refreshFailure,
    migrateLegacyTokens,
  };
}

export type TokenStore = ReturnType<typeof createTokenStore>;

export function isAuthError(failure: unknown): boolean {
  const status = failure instanceof RequestFailure ? failure.response?.status : undefined;
  return status === 401 || status === 403;
}

export const tokenStore = createTokenStore({
  secureStore,
  keyPrefix: storagePrefix(API_BASE_URL),
  storage,
  baseURL: API_BASE_URL,
  appVersion: deviceInfo.appVersion,
});

export const { getAccessToken, subscribeAccessToken } = tokenStore;
