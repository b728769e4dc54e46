import { createStore } from 'zustand/vanilla';
import type { ApiEnvelope } from '#/core/requests/apiClient';
import { isRefusal } from '#/core/requests/apiFailure';
import { type BackendTaskServices, createBackendTask } from '#/core/requests/backendTask';
import { errorSummary, RequestFailure } from '#/core/requests/requestClient';
import { adoptGuestSettings } from '#/core/settings/loadSettings';
import type { KeyValueStorage } from '#/core/storage';
import type { Unsubscribe } from '#/platform/subscription';
import {
  type AccountUser,
  type AuthService,
  type Credentials,
  isEmailVerified,
  type Registration,
  SignInCancelledError,
} from './authService';
import { endGuestKidLimits, keepKidLimits } from './endedKidSession';
import { createGuestSession } from './guestSession';
import { isAuthError } from './tokenStore';
import { claimUnsentChanges, clearUserScopedStorage, hasUnsentOfOthers, keepUnsentChanges } from './userScopedKeys';

export interface AuthState {
  user: AccountUser | null;
  isAuthenticated: boolean;
  isGuest: boolean;
  /** True until `connect` is called. */
  isLoading: boolean;
  /** Loads the account, and signs out if its session has ended. */
  checkAccount(): void;
  /** The backend ended the session, and nobody has signed in or continued as a guest since. */
  wasSessionEnded: boolean;
  /** The user deleted the account here, and nobody has signed in or continued as a guest since. */
  wasAccountDeleted: boolean;
  /** Whether signing in with `email`, or going on without an account, would delete another user's unsent changes. */
  wouldLoseUnsent(email?: string): boolean;
  continueWithoutAccount(): void;
  /** Cancels a running sign-in or sign-up, when the user leaves the form. */
  withdrawSignIn(): void;
  /** `agreesToReplace` asks the user before the account replaces the data on this device. */
  login(credentials: Credentials, agreesToReplace?: () => Promise<boolean>): Promise<AccountUser>;
  register(details: Registration): Promise<AccountUser>;
  logout(): Promise<void>;
  /** Signs out on all devices. If the backend doesn't confirm that, returns false: only this device is signed out. */
  logoutAll(): Promise<boolean>;
  deleteAccount(password: string): Promise<void>;
  verifyEmail(code: string): Promise<void>;
  resendVerification(): Promise<ApiEnvelope>;
}

interface AuthStoreServices extends BackendTaskServices {
  auth: AuthService;
  storage: KeyValueStorage;
  startForegroundRefresh(): Unsubscribe;
  onNetworkReturn(listener: () => void): Unsubscribe;
  wipeMediaServerSecrets(): Promise<void>;
}

type Ending = Partial<Pick<AuthState, 'wasSessionEnded' | 'wasAccountDeleted'>>;
type CreatedAccount = Pick<Registration, 'email' | 'username'> & { password?: string; isByGuest?: boolean };

/**
 * Storage key of `createdAccount`. Kept at sign-out, so that a new sign-up can delete that unconfirmed account and
 * reuse its address or username.
 */
const CREATED_ACCOUNT_KEY = 'madeAccount';

const isSameName = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/**
 * Tracks who uses the app. When the user changes, the former user's data is deleted, with two exceptions:
 * - A guest's data stays after a sign-up until the new account's first profile has adopted it, since a mistyped email
 *   address would make that account useless.
 * - Unsent changes of a session that was ended elsewhere wait for that user's next sign-in.
 *
 * The stored user shows at once, while the session is being restored. Only a refusal by the backend signs the user
 * out, never a missing network. Account responses that were requested before a change of user are dropped.
 */
export function createAuthStore(services: AuthStoreServices) {
  const { auth, storage, startForegroundRefresh, onNetworkReturn, wipeMediaServerSecrets } = services;
  const guest = createGuestSession(storage);
  let generation = 0;
  /** Identifies the running sign-in or sign-up. Null after the user has left the form. */
  let currentSignIn: object | null = null;
  /** The latest account created on this device, until its address is confirmed. Its password isn't stored. */
  let createdAccount: CreatedAccount | null = storage.getJSON(CREATED_ACCOUNT_KEY);
  let lastSignOut: Promise<unknown> = Promise.resolve();

  function show(user: AccountUser | null, { wasSessionEnded = false, wasAccountDeleted = false }: Ending = {}): void {
    const isGuest = user === null && guest.isGuest();
    store.setState({ user, isAuthenticated: user !== null, isGuest, wasSessionEnded, wasAccountDeleted });
  }

  function setCreatedAccount(account: CreatedAccount | null): void {
    createdAccount = account;
    if (account) {
      const { email, username, isByGuest } = account;
      storage.setJSON(CREATED_ACCOUNT_KEY, { email, username, isByGuest });
    } else storage.removeItem(CREATED_ACCOUNT_KEY);
  }

  function wipe(): void {
    void wipeMediaServerSecrets();
    clearUserScopedStorage(storage);
  }

  /** Stores and shows the user. Once their address is confirmed, a guest becomes this user and keeps their data. */
  function setUser(user: AccountUser): void {
    auth.storeUser(user);
    if (isEmailVerified(user)) setCreatedAccount(null);
    if (guest.isGuest() && isEmailVerified(user)) {
      guest.exit();
      clearUserScopedStorage(storage, true);
      guest.markPendingAdoption();
      adoptGuestSettings(storage);
    }
    if (isEmailVerified(user)) endGuestKidLimits(storage, user.id);
    show(user);
  }

  /** Runs an operation that replaces the account. Responses requested before or during it are dropped. */
  async function changeAccount<Result>(operation: () => Promise<Result>): Promise<Result> {
    generation += 1;
    const result = await operation();
    generation += 1;
    return result;
  }

  function enterAccount<Result>(operation: (isWanted: () => boolean) => Promise<Result>): Promise<Result> {
    const own = {};
    currentSignIn = own;
    return changeAccount(() => operation(() => currentSignIn === own));
  }

  function deleteAllData(): void {
    guest.clearData();
    guest.exit();
    wipe();
  }

  /** Whether the guest on this device created this account, even if the response to the sign-up got lost. */
  function isOfGuest(user: AccountUser): boolean {
    const isCreatedByGuest =
      !isEmailVerified(user) && createdAccount?.isByGuest && isSameName(createdAccount.email, user.email);
    return guest.isGuest() && (isCreatedByGuest || guest.isOwnAccount(user.email));
  }

  async function login(credentials: Credentials, agreesToReplace = async () => true): Promise<AccountUser> {
    const { user } = await enterAccount((isWanted) =>
      auth.login(credentials, (user) => isWanted() && (isOfGuest(user) || agreesToReplace())),
    );
    if (isOfGuest(user)) guest.noteOwnAccount(user.email);
    else if (!claimUnsentChanges(storage, user.id)) deleteAllData();
    setUser(user);
    return user;
  }

  /** Deletes the unconfirmed account that was created here before, if `next` reuses its address or username. */
  async function deleteUnconfirmedAccount(next: Registration, isWanted: () => boolean): Promise<void> {
    if (
      !createdAccount ||
      !(isSameName(createdAccount.username, next.username) || isSameName(createdAccount.email, next.email))
    )
      return;
    const { email, password = next.password } = createdAccount;
    try {
      const { user } = await auth.login({ email, password }, isWanted);
      if (!isEmailVerified(user)) await auth.deleteAccount(password);
      setCreatedAccount(null);
    } catch (error) {
      if (error instanceof SignInCancelledError) throw error;
      console.warn('[Auth] The account before still holds its names:', errorSummary(error));
    }
    // The sign-in only served to delete the old account. If that failed, the next registration tries again.
    await auth.logout();
  }

  async function register(details: Registration): Promise<AccountUser> {
    const { user } = await enterAccount(async (isWanted) => {
      await deleteUnconfirmedAccount(details, isWanted);
      const before = createdAccount;
      // Stored before the request, since the account may exist even if the response is lost or no longer wanted.
      setCreatedAccount({ ...details, isByGuest: guest.isGuest() });
      return auth.register(details, isWanted).catch((error) => {
        if (isRefusal(error)) setCreatedAccount(before);
        throw error;
      });
    });
    // Only now is it certain that the guest created this account. An older account with the same address mustn't adopt
    // the guest's data.
    if (guest.isGuest()) guest.noteOwnAccount(user.email);
    else wipe();
    setUser(user);
    return user;
  }

  async function signOutNow<Result>(operation: () => Promise<Result>, ending: Ending): Promise<Result> {
    const { wasSessionEnded } = ending;
    const { user } = store.getState();
    // A kid's limits outlast a session that was ended elsewhere, until the next sign-in. If the account was deleted,
    // they end at once, since nobody can sign in to it again.
    const isKidLimited = wasSessionEnded && !auth.isAccountGone();
    const result = await changeAccount(operation);
    if (isKidLimited && user) keepKidLimits(storage, user.id);
    if (guest.isAdoptionPending()) {
      clearUserScopedStorage(storage, true);
      guest.enter();
    } else if (!guest.isGuest()) {
      if (wasSessionEnded && user && keepUnsentChanges(storage, user)) void wipeMediaServerSecrets();
      else deleteAllData();
    }
    show(null, ending);
    return result;
  }

  /**
   * Sign-outs run one after the other. Otherwise, the usual one would end the session that a running deletion or "Sign
   * out all devices" still needs, and the late response to those would sign out the next user.
   */
  function signOut<Result>(operation: () => Promise<Result>, ending: Ending = {}): Promise<Result> {
    const own = lastSignOut.then(() => signOutNow(operation, ending));
    lastSignOut = own.catch(() => {});
    return own;
  }

  async function checkAccount(): Promise<void> {
    if (!auth.getStoredUser()) return;
    const own = generation;
    let hasToken = auth.isAuthenticated();
    try {
      hasToken ||= await auth.restoreSession();
      if (!hasToken) throw new Error('The session could not be renewed');
      const user = await auth.getProfile();
      if (own === generation) setUser(user);
    } catch (error) {
      if (hasToken && !isAuthError(error)) throw error;
      // A refused session has been removed from storage. One that is still stored just couldn't be renewed, so the user
      // stays signed in.
      const isForbidden = error instanceof RequestFailure && error.response?.status === 403;
      if (!isForbidden && (await auth.hasStoredSession())) throw error;
      if (own !== generation) return;
      console.warn('[Auth] Session rejected by server (401/403), signing out');
      await signOut(auth.logout, auth.wasDeleted() ? { wasAccountDeleted: true } : { wasSessionEnded: true });
    }
  }

  function setConfirmed(requestGeneration: number): void {
    const { user } = store.getState();
    if (!user || requestGeneration !== generation) return;
    // Ignores the responses of running requests, which may still report the address as unconfirmed.
    generation += 1;
    setUser({ ...user, emailVerified: true });
  }

  const check = createBackendTask(services, { name: 'Auth', work: checkAccount });

  const store = createStore<AuthState>(() => {
    const user = auth.getStoredUser();
    return {
      user,
      isAuthenticated: user !== null,
      isGuest: user === null && guest.isGuest(),
      isLoading: true,
      wasSessionEnded: false,
      wasAccountDeleted: false,
      wouldLoseUnsent: (email) => hasUnsentOfOthers(storage, email),
      checkAccount: () => void check.run(),
      withdrawSignIn() {
        currentSignIn = null;
      },
      continueWithoutAccount() {
        currentSignIn = null;
        const { user } = store.getState();
        // Deletes unsent changes of an ended session.
        if (!user && !guest.isGuest()) wipe();
        guest.enter();
        show(user);
      },
      login,
      register,
      logout: () => signOut(auth.logout),
      logoutAll: () => signOut(auth.logoutAll),
      async deleteAccount(password) {
        try {
          await signOut(() => auth.deleteAccount(password), { wasAccountDeleted: true });
        } catch (error) {
          // The account may have been deleted although the response got lost, so it is loaded again.
          if (!isRefusal(error)) void check.run();
          throw error;
        }
      },
      async verifyEmail(code) {
        const own = generation;
        await auth.verifyEmail(code);
        setConfirmed(own);
      },
      async resendVerification() {
        const own = generation;
        const reply = await auth.resendVerification();
        if (reply.alreadyVerified === true) setConfirmed(own);
        return reply;
      },
    };
  });

  /** Restores the session and keeps it alive. */
  function connect(): Unsubscribe {
    store.setState({ isLoading: false });
    void check.run();
    const ends = [startForegroundRefresh(), check.connect(), onNetworkReturn(() => void check.run())];
    return () => {
      for (const end of ends) end();
    };
  }

  return { store, connect };
}
