import { createStore } from 'zustand/vanilla';
import type { NetworkState } from '#/core/network';
import type { ApiEnvelope } from '#/core/requests/apiClient';
import { failureWords } from '#/core/requests/requestClient';
import { passOnGuestSettings } from '#/core/settings/loadSettings';
import type { KeyValueStorage } from '#/core/storage';
import type { Unsubscribe } from '#/platform/subscription';
import type { AccountUser, AuthService, Credentials, Registration } from './authService';
import { createGuestSession } from './guestSession';
import { isAuthError } from './tokenStore';
import { clearUserScopedStorage } from './userScopedKeys';

export interface AuthState {
  user: AccountUser | null;
  isAuthenticated: boolean;
  isGuest: boolean;
  /** Until the holder has begun its work. */
  isLoading: boolean;
  continueWithoutAccount(): void;
  login(credentials: Credentials): Promise<AccountUser>;
  register(details: Registration): Promise<AccountUser>;
  logout(): Promise<void>;
  /** Whether the backend confirmed it. If not, other devices may still be signed in. */
  logoutAll(): Promise<boolean>;
  verifyEmail(code: string): Promise<void>;
  resendVerification(): Promise<ApiEnvelope>;
  refreshProfile(): Promise<void>;
}

interface AuthStoreServices {
  auth: AuthService;
  storage: KeyValueStorage;
  startForegroundRefresh(): Unsubscribe;
  watchNetwork(listener: (state: NetworkState) => void): Unsubscribe;
  wipeMediaServerSecrets(): Promise<void>;
}

const FIRST_RETRY_MS = 5000;
const LAST_RETRY_MS = 60_000;

/**
 * Who uses the app. The stored account shows at once, and its session is restored behind it; only a clear refusal by
 * the backend signs the user out, never a missing network.
 *
 * Whenever the account changes, all that belonged to the former user goes. An answer about the account that was asked
 * for before such a change is dropped.
 */
export function createAuthStore(services: AuthStoreServices) {
  const { auth, storage, startForegroundRefresh, watchNetwork, wipeMediaServerSecrets } = services;
  const guest = createGuestSession(storage);
  let generation = 0;
  let isCheckingAccount = false;

  function show(user: AccountUser | null): void {
    store.setState({ user, isAuthenticated: user !== null, isGuest: user === null && guest.isGuest() });
  }

  function holdUser(user: AccountUser): void {
    auth.storeUser(user);
    show(user);
  }

  function wipe(keepGuestData = false): void {
    void wipeMediaServerSecrets();
    clearUserScopedStorage(storage, keepGuestData);
  }

  /** For operations that replace the account: what was asked for before or during them is about the old one. */
  async function changeAccount<Result>(operation: () => Promise<Result>): Promise<Result> {
    generation += 1;
    const result = await operation();
    generation += 1;
    return result;
  }

  async function login(credentials: Credentials): Promise<AccountUser> {
    const { user } = await changeAccount(() => auth.login(credentials));
    guest.clearData();
    guest.exit();
    wipe();
    holdUser(user);
    return user;
  }

  async function register(details: Registration): Promise<AccountUser> {
    const wasGuest = guest.isGuest();
    const { user } = await changeAccount(() => auth.register(details));
    guest.exit();
    wipe(wasGuest);
    if (wasGuest) {
      guest.markPendingAdoption();
      passOnGuestSettings(storage);
    }
    holdUser(user);
    return user;
  }

  async function signOut<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = await changeAccount(operation);
    guest.clearData();
    guest.exit();
    wipe();
    show(null);
    return result;
  }

  async function rejectSession(): Promise<void> {
    console.warn('[Auth] Session rejected by server (401/403), signing out');
    await changeAccount(auth.logout);
    wipe();
    show(null);
  }

  async function checkAccount(): Promise<void> {
    if (isCheckingAccount || !auth.getStoredUser()) return;
    const own = generation;
    if (!auth.isAuthenticated() && !(await auth.restoreSession())) return;
    if (isCheckingAccount || own !== generation) return;
    isCheckingAccount = true;
    try {
      const user = await auth.getProfile();
      if (own === generation) holdUser(user);
    } catch (error) {
      if (own !== generation) return;
      if (isAuthError(error)) await rejectSession();
      else console.warn('[Auth] The account could not be read:', failureWords(error));
    } finally {
      isCheckingAccount = false;
    }
  }

  /** Whether no session is stored any more. Whoever it belonged to is then signed out. */
  async function endIfLost(): Promise<boolean> {
    const own = generation;
    if (await auth.hasStoredSession()) return false;
    if (own === generation && auth.getStoredUser()) {
      auth.clearStoredUser();
      if (!guest.isGuest()) wipe();
      show(null);
    }
    return true;
  }

  /**
   * Goes on for as long as a session is stored that can't be renewed, as when the backend is down: nobody should have
   * to touch the app for its lists to come back.
   */
  async function restoreAtStart(isConnected: () => boolean): Promise<void> {
    const own = generation;
    const isCurrent = () => isConnected() && own === generation;
    for (let wait = FIRST_RETRY_MS; isCurrent(); wait = Math.min(wait * 2, LAST_RETRY_MS)) {
      const isRestored = auth.isAuthenticated() || (await auth.restoreSession());
      if (!isCurrent()) return;
      if (isRestored) return checkAccount();
      if (await endIfLost()) return;
      await new Promise((resolve) => setTimeout(resolve, wait));
    }
  }

  const store = createStore<AuthState>(() => {
    const user = auth.getStoredUser();
    return {
      user,
      isAuthenticated: user !== null,
      isGuest: user === null && guest.isGuest(),
      isLoading: true,
      continueWithoutAccount() {
        guest.enter();
        show(store.getState().user);
      },
      login,
      register,
      logout: () => signOut(auth.logout),
      logoutAll: () => signOut(auth.logoutAll),
      async verifyEmail(code) {
        const own = generation;
        await auth.verifyEmail(code);
        const { user: held } = store.getState();
        if (held && own === generation) holdUser({ ...held, emailVerified: true });
      },
      resendVerification: auth.resendVerification,
      async refreshProfile() {
        const own = generation;
        const read = await auth.getProfile();
        if (own === generation) holdUser(read);
      },
    };
  });

  /** Restores the session, and keeps it, until the answer is called. */
  function connect(): Unsubscribe {
    let isConnected = true;
    store.setState({ isLoading: false });
    const endRefresh = startForegroundRefresh();
    restoreAtStart(() => isConnected).catch((error) => {
      console.warn('[Auth] The session could not be restored:', failureWords(error));
    });
    let wasOnline = true;
    const endNetwork = watchNetwork(({ isConnected: isOnline }) => {
      if (isOnline && !wasOnline) void checkAccount();
      wasOnline = isOnline;
    });
    // Signed out from another device, perhaps. What the user did from here on would reach no account.
    const endTokens = auth.subscribeAccessToken((isHeld) => {
      if (!isHeld) void endIfLost();
    });
    return () => {
      isConnected = false;
      endRefresh();
      endNetwork();
      endTokens();
    };
  }

  return { store, connect };
}
