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
  /** Noted on this device until the account is next heard of. */
  isDeletionAsked?: boolean;
}

export interface Credentials {
  email: string;
  password: string;
}

export interface Registration extends Credentials {
  username: string;
  profileName?: string | undefined;
}

/** An account from before addresses were confirmed says nothing about it. */
export const isConfirmed = ({ emailVerified }: AccountUser): boolean => emailVerified !== false;

export const USER_KEY = 'user';
/** Whoever signs out everywhere wants to know whether it worked, but not for ever. */
const SIGN_OUT_TIMEOUT_MS = 10_000;

export function readUser(value: unknown): AccountUser | null {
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

/** The answer came after whoever asked had gone on without it. The device knows nothing of that session. */
export class SignInWithdrawnError extends Error {
  override name = 'SignInWithdrawnError';
}

/** Asked once the backend has let the user in. */
type IsWanted = (user: AccountUser) => boolean | Promise<boolean>;

interface AuthServiceParts {
  api: ApiClient;
  tokens: TokenStore;
  storage: KeyValueStorage;
  /** Gets a new access token from the stored session, and sees to the one after it. */
  restore(): Promise<boolean>;
}

/** Signing in and out, and the account's own data. The account is kept on the device, so that it shows without a network. */
export function createAuthService({ api, tokens, storage, restore }: AuthServiceParts) {
  const getStoredUser = () => readUser(storage.getJSON(USER_KEY));
  const storeUser = (user: AccountUser) => storage.setJSON(USER_KEY, user);

  function endSession(refreshToken: string): void {
    // Nobody waits for the answer, and this device is signed out whatever it says.
    api.post('/auth/logout', { refreshToken }, { outlivesPage: true }).catch(() => {});
  }

  async function begin(path: string, body: unknown, isWanted: IsWanted) {
    const session = readSession((await api.post(path, body)).data);
    if (!(await isWanted(session.user))) {
      endSession(session.tokens.refreshToken);
      throw new SignInWithdrawnError();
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

    /** The whole answer: it says whether the address is confirmed already, and when the next code may be asked for. */
    async resendVerification(): Promise<ApiEnvelope> {
      return (await api.post('/auth/resend-verification')).data;
    },

    async logout(): Promise<void> {
      const refreshToken = await tokens.getRefreshToken();
      await endHere();
      if (refreshToken) endSession(refreshToken);
    },

    /** Whether the backend confirmed it. If not, this device is signed out and the others may still be signed in. */
    async logoutAll(): Promise<boolean> {
      let isConfirmed = false;
      try {
        await api.post('/auth/logout-all', undefined, { timeout: SIGN_OUT_TIMEOUT_MS });
        isConfirmed = true;
      } catch {
        // The caller is told by the answer.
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
        // It was deleted, and the answer got lost.
        if (!tokens.isAccountGone()) {
          if (user && isRefusal(error)) storeUser(user);
          throw error;
        }
      }
      await endHere();
    },

    isAccountGone: tokens.isAccountGone,
    /** Whether the backend no longer has the account, and that is what its user wanted. */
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

    /** Whether the backend can be talked to as this user right now. */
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
