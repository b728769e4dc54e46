import { type ApiClient, type ApiEnvelope, apiClient } from '#/core/requests/apiClient';
import { isRefusal } from '#/core/requests/apiFailure';
import { requireField } from '#/core/requests/backendResponse';
import { type KeyValueStorage, storage } from '#/core/storage';
import { getLocale } from '#/i18n/localeState';
import { restoreSession } from './tokenRefresh';
import { type AuthTokens, readTokens, type TokenStore, tokenStore } from './tokenStore';

export interface AccountUser {
  id: string;
  email: string;
  username: string;
  /** False until the user has typed the code from the e-mail. */
  emailVerified: boolean;
  /** False where the backend prints its codes in the terminal instead. */
  sendsMail?: boolean;
  /**
   * Whether the user has asked to delete the account on this device. Stored before the request, whose response may get
   * lost, and cleared when the account is next loaded.
   */
  isDeletionAsked?: boolean;
}

export interface Credentials {
  email: string;
  password: string;
}

export interface Registration extends Credentials {
  username: string;
  profileName?: string;
}

/** Accounts that are older than email confirmation lack the field, and count as confirmed. */
export const isEmailVerified = ({ emailVerified }: AccountUser): boolean => emailVerified !== false;

const USER_KEY = 'user';
const SIGN_OUT_TIMEOUT_MS = 10_000;

function readUser(value: unknown): AccountUser | null {
  if (typeof value !== 'object' || value === null) return null;
  const { id } = value as Partial<AccountUser>;
  return typeof id === 'string' && id ? (value as AccountUser) : null;
}

function readSession(envelope: ApiEnvelope): { user: AccountUser; tokens: AuthTokens } {
  const data = envelope.data as { user?: unknown; tokens?: unknown } | null | undefined;
  const user = readUser(data?.user);
  const tokens = readTokens(data?.tokens);
  requireField(user !== null && tokens !== null, 'a session');
  return { user, tokens };
}

/** The user left or declined before sign-in finished. The new session was logged out, not stored. */
export class SignInCancelledError extends Error {
  override name = 'SignInCancelledError';
}

/** Called once the backend has accepted the credentials. If false, the new session is logged out. */
type IsWanted = (user: AccountUser) => boolean | Promise<boolean>;

interface AuthServiceParts {
  api: ApiClient;
  tokens: TokenStore;
  storage: KeyValueStorage;
  /** Renews the access token from the stored session, and schedules the next renewal. */
  restore(): Promise<boolean>;
}

/** Signs in and out, and manages the account. The user is also stored on the device, to show them offline. */
export function createAuthService({ api, tokens, storage, restore }: AuthServiceParts) {
  const getStoredUser = () => readUser(storage.getJSON(USER_KEY));
  const storeUser = (user: AccountUser) => storage.setJSON(USER_KEY, user);

  function endSession(refreshToken: string): void {
    // This device is signed out even if the request fails.
    api.post('/auth/logout', { refreshToken }, { outlivesPage: true }).catch(() => {});
  }

  async function begin(path: string, body: unknown, isWanted: IsWanted) {
    const session = readSession((await api.post(path, body)).data);
    if (!(await isWanted(session.user))) {
      endSession(session.tokens.refreshToken);
      throw new SignInCancelledError();
    }
    await tokens.setTokens(session.tokens);
    storeUser(session.user);
    return session;
  }

  async function endHere(): Promise<void> {
    await tokens.clearTokens();
    storage.removeItem(USER_KEY);
  }

  return {
    login: (credentials: Credentials, isWanted: IsWanted = () => true) => begin('/auth/login', credentials, isWanted),
    register: (details: Registration, isWanted: IsWanted = () => true) =>
      begin('/auth/register', { ...details, uiLanguage: getLocale() }, isWanted),

    async verifyEmail(code: string): Promise<void> {
      await api.post('/auth/verify-email', { code });
    },

    /** The response says whether the address is already confirmed, and when the next code may be requested. */
    async resendVerification(): Promise<ApiEnvelope> {
      return (await api.post('/auth/resend-verification')).data;
    },

    async logout(): Promise<void> {
      const refreshToken = await tokens.getRefreshToken();
      await endHere();
      if (refreshToken) endSession(refreshToken);
    },

    /** Signs out on all devices. If the backend doesn't confirm that, returns false: only this device is signed out. */
    async logoutAll(): Promise<boolean> {
      let isConfirmed = false;
      try {
        await api.post('/auth/logout-all', undefined, { timeout: SIGN_OUT_TIMEOUT_MS });
        isConfirmed = true;
      } catch {
        // `isConfirmed` stays false.
      }
      await endHere();
      return isConfirmed;
    },

    async deleteAccount(password: string): Promise<void> {
      const user = getStoredUser();
      if (user) storeUser({ ...user, isDeletionAsked: true });
      try {
        await api.post('/auth/account/delete', { password, confirmation: 'DELETE' });
      } catch (error) {
        // If the account is gone, an earlier request has deleted it, and only the response got lost.
        if (!tokens.isAccountGone()) {
          if (user && isRefusal(error)) storeUser(user);
          throw error;
        }
      }
      await endHere();
    },

    isAccountGone: tokens.isAccountGone,
    /** Whether the account is gone because its user deleted it on this device. */
    wasDeleted: () => tokens.isAccountGone() && getStoredUser()?.isDeletionAsked === true,

    async getProfile(): Promise<AccountUser> {
      const user = readUser((await api.get('/user/profile')).data.data);
      requireField(user !== null, 'its name');
      return user;
    },

    getStoredUser,
    storeUser,
    hasStoredSession: tokens.hasStoredSession,

    async restoreSession(): Promise<boolean> {
      await tokens.migrateLegacyTokens();
      return restore();
    },

    isAuthenticated: () => tokens.getAccessToken() !== null,
  };
}

export type AuthService = ReturnType<typeof createAuthService>;

export const authService = createAuthService({
  api: apiClient,
  tokens: tokenStore,
  storage,
  restore: restoreSession,
});
