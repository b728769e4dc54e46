import { createStore } from 'zustand/vanilla';
import { type AccountTaskServices, createAccountTask } from '#/core/requests/accountTask';
import type { ApiEnvelope } from '#/core/requests/apiClient';
import { isRefusal } from '#/core/requests/apiFailure';
import { errorSummary, RequestFailure } from '#/core/requests/requestClient';
import { passOnGuestSettings } from '#/core/settings/loadSettings';
import type { KeyValueStorage } from '#/core/storage';
import type { Unsubscribe } from '#/platform/subscription';
import {
  type AccountUser,
  type AuthService,
  type Credentials,
  isConfirmed,
  type Registration,
  SignInWithdrawnError,
} from './authService';
import { keepKidLimits, passOnKidLimits } from './endedKidSession';
import { createGuestSession } from './guestSession';
import { isAuthError } from './tokenStore';
import { clearUserScopedStorage, hasUnsentOfOthers, keepUnsentChanges, takeUnsentChanges } from './userScopedKeys';

export interface AuthState {
  user: AccountUser | null;
  isAuthenticated: boolean;
  isGuest: boolean;
  /** Until the holder has begun its work. */
  isLoading: boolean;
  /** Reads the account anew, and signs out where the session has ended. */
  checkAccount(): void;
  /** It was not the user who signed out, and nobody has entered since. */
  wasSessionEnded: boolean;
  /** Its user had it deleted here, and nobody has entered since. */
  wasAccountDeleted: boolean;
  /** What an ended session could not send is deleted when a guest, a new account or the one of this address enters. */
  wouldLoseUnsent(email?: string): boolean;
  continueWithoutAccount(): void;
  /** Whoever has left the form no longer waits for an answer. One that comes all the same changes nothing. */
  withdrawSignIn(): void;
  /** Asks `agreesToReplace` before the account takes the place of what is here. */
  login(credentials: Credentials, agreesToReplace?: () => Promise<boolean>): Promise<AccountUser>;
  register(details: Registration): Promise<AccountUser>;
  logout(): Promise<void>;
  /** Whether the backend confirmed it. If not, other devices may still be signed in. */
  logoutAll(): Promise<boolean>;
  deleteAccount(password: string): Promise<void>;
  verifyEmail(code: string): Promise<void>;
  resendVerification(): Promise<ApiEnvelope>;
}

interface AuthStoreServices extends AccountTaskServices {
  auth: AuthService;
  storage: KeyValueStorage;
  startForegroundRefresh(): Unsubscribe;
  onNetworkReturn(listener: () => void): Unsubscribe;
  wipeMediaServerSecrets(): Promise<void>;
}

type Ending = Partial<Pick<AuthState, 'wasSessionEnded' | 'wasAccountDeleted'>>;
type MadeAccount = Pick<Registration, 'email' | 'username'> & { password?: string; isByGuest?: boolean };

/** Not the user's own: whoever signs up again after a restart still gets their names. */
const MADE_KEY = 'madeAccount';

const isSameName = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/**
 * Who uses the app. When that changes, the former user's data is deleted, unless its owner would lose it for good:
 * - A guest keeps it until their new account's first profile has taken it over. The account's address may be mistyped.
 * - Changes that a session could not send before it was ended elsewhere wait for their user's next sign-in.
 *
 * The stored account shows at once, and its session is restored behind it. Only a clear refusal signs the user out, never a
 * missing network. A response about the account that was requested before a change of the user is dropped.
 */
export function createAuthStore(services: AuthStoreServices) {
  const { auth, storage, startForegroundRefresh, onNetworkReturn, wipeMediaServerSecrets } = services;
  const guest = createGuestSession(storage);
  let generation = 0;
  /** The sign-in or sign-up whose answer somebody waits for. */
  let entry: object | null = null;
  /** The latest account that was made here, until its address is confirmed. A restart forgets its password. */
  let made: MadeAccount | null = storage.getJSON(MADE_KEY);

  function show(user: AccountUser | null, { wasSessionEnded = false, wasAccountDeleted = false }: Ending = {}): void {
    const isGuest = user === null && guest.isGuest();
    store.setState({ user, isAuthenticated: user !== null, isGuest, wasSessionEnded, wasAccountDeleted });
  }

  function keepMade(account: MadeAccount | null): void {
    made = account;
    if (account) {
      const { email, username, isByGuest } = account;
      storage.setJSON(MADE_KEY, { email, username, isByGuest });
    } else storage.removeItem(MADE_KEY);
  }

  function wipe(): void {
    void wipeMediaServerSecrets();
    clearUserScopedStorage(storage);
  }

  function holdUser(user: AccountUser): void {
    auth.storeUser(user);
    if (isConfirmed(user)) keepMade(null);
    if (guest.isGuest() && isConfirmed(user)) {
      guest.exit();
      clearUserScopedStorage(storage, true);
      guest.markPendingAdoption();
      passOnGuestSettings(storage);
    }
    if (isConfirmed(user)) passOnKidLimits(storage, user.id);
    show(user);
  }

  /** For operations that replace the account: what was asked for before or during them is about the old one. */
  async function changeAccount<Result>(operation: () => Promise<Result>): Promise<Result> {
    generation += 1;
    const result = await operation();
    generation += 1;
    return result;
  }

  function enterAccount<Result>(operation: (isWanted: () => boolean) => Promise<Result>): Promise<Result> {
    const own = {};
    entry = own;
    return changeAccount(() => operation(() => entry === own));
  }

  function leaveNothing(): void {
    guest.clearData();
    guest.exit();
    wipe();
  }

  /** Whether the guest here has made this account, even if the response to the sign-up got lost. */
  function isOfGuest(user: AccountUser): boolean {
    const isMade = !isConfirmed(user) && made?.isByGuest && isSameName(made.email, user.email);
    return guest.isGuest() && (isMade || guest.isOwnAccount(user.email));
  }

  async function login(credentials: Credentials, agreesToReplace = async () => true): Promise<AccountUser> {
    const { user } = await enterAccount((isWanted) =>
      auth.login(credentials, async (user) => (isOfGuest(user) || (await agreesToReplace())) && isWanted()),
    );
    if (isOfGuest(user)) guest.noteOwnAccount(user.email);
    else if (!takeUnsentChanges(storage, user.id)) leaveNothing();
    holdUser(user);
    return user;
  }

  /** An account that was made here, and left before its address was confirmed, still holds its names. */
  async function releaseNames(next: Registration, isWanted: () => boolean): Promise<void> {
    if (!made || !(isSameName(made.username, next.username) || isSameName(made.email, next.email))) return;
    const { email, password = next.password } = made;
    try {
      const { user } = await auth.login({ email, password }, isWanted);
      if (!isConfirmed(user)) await auth.deleteAccount(password);
      keepMade(null);
    } catch (error) {
      if (error instanceof SignInWithdrawnError) throw error;
      console.warn('[Auth] The account before still holds its names:', errorSummary(error));
    }
    // The account before was entered only to delete it. If that failed, the next registration tries it again.
    await auth.logout();
  }

  async function register(details: Registration): Promise<AccountUser> {
    const { user } = await enterAccount(async (isWanted) => {
      await releaseNames(details, isWanted);
      const before = made;
      // It may be made, and hold its names, although nobody hears or wants the answer.
      keepMade({ ...details, isByGuest: guest.isGuest() });
      return auth.register(details, isWanted).catch((error) => {
        if (isRefusal(error)) keepMade(before);
        throw error;
      });
    });
    // Only now: without an answer, the address may have had an account before, which takes over nothing unasked.
    if (guest.isGuest()) guest.noteOwnAccount(user.email);
    else wipe();
    holdUser(user);
    return user;
  }

  async function signOut<Result>(operation: () => Promise<Result>, ending: Ending = {}): Promise<Result> {
    const { wasSessionEnded } = ending;
    const { user } = store.getState();
    // Of an account that is gone, nobody could sign in and lift them.
    const isKidLimited = wasSessionEnded && !auth.isAccountGone();
    const result = await changeAccount(operation);
    if (isKidLimited && user) keepKidLimits(storage, user.id);
    if (guest.isAdoptionPending()) {
      clearUserScopedStorage(storage, true);
      guest.enter();
    } else if (!guest.isGuest()) {
      if (wasSessionEnded && user && keepUnsentChanges(storage, user)) void wipeMediaServerSecrets();
      else leaveNothing();
    }
    show(null, ending);
    return result;
  }

  /** Reads the account, and signs the user out if their session has ended. */
  async function checkAccount(): Promise<void> {
    if (!auth.getStoredUser()) return;
    const own = generation;
    let hasToken = auth.isAuthenticated();
    try {
      hasToken ||= await auth.restoreSession();
      if (!hasToken) throw new Error('The session could not be renewed');
      const user = await auth.getProfile();
      if (own === generation) holdUser(user);
    } catch (error) {
      if (hasToken && !isAuthError(error)) throw error;
      // A refused session is no longer stored. One that is could only not be renewed for now.
      const isForbidden = error instanceof RequestFailure && error.response?.status === 403;
      if (!isForbidden && (await auth.hasStoredSession())) throw error;
      if (own !== generation) return;
      console.warn('[Auth] Session rejected by server (401/403), signing out');
      await signOut(auth.logout, auth.wasDeleted() ? { wasAccountDeleted: true } : { wasSessionEnded: true });
    }
  }

  /** The account said so when it was asked at that time. */
  function holdConfirmed(askedIn: number): void {
    const { user } = store.getState();
    if (!user || askedIn !== generation) return;
    // An answer that is still under way may say that it is not.
    generation += 1;
    holdUser({ ...user, emailVerified: true });
  }

  const check = createAccountTask(services, { name: 'Auth', work: checkAccount });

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
        entry = null;
      },
      continueWithoutAccount() {
        entry = null;
        const { user } = store.getState();
        // What has waited for somebody else.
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
          // It may be deleted although the answer was lost: the account is asked as soon as it can be.
          if (!isRefusal(error)) void check.run();
          throw error;
        }
      },
      async verifyEmail(code) {
        const own = generation;
        await auth.verifyEmail(code);
        holdConfirmed(own);
      },
      async resendVerification() {
        const own = generation;
        const reply = await auth.resendVerification();
        if (reply.alreadyVerified === true) holdConfirmed(own);
        return reply;
      },
    };
  });

  /** Restores the session, and keeps it, until the answer is called. */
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
