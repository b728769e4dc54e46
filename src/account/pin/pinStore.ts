import { createStore } from 'zustand/vanilla';
import { withinBudget } from '#/core/clock';
import { type BackendTaskServices, createBackendTask } from '#/core/requests/backendTask';
import type { AuthState } from '#/core/session/authStore';
import { HAS_NO_PIN_KEY } from '#/core/session/userScopedKeys';
import type { KeyValueStorage } from '#/core/storage';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import { hasNoResponse } from '../failureText';
import type { ProfilesState } from '../profileStore';
import { isKidPinLockedError, kidPinLockedText, mayManageParentalPin } from './pinErrors';
import {
  chooseFromMenu,
  completeRequest,
  continueWithPassword,
  deleteDigit,
  failRequest,
  type PinManagerState,
  type PinRequest,
  startPinManager,
  typeDigit,
} from './pinManagerRules';
import { createPinQuestion } from './pinQuestion';
import type { PinResetThrottle } from './pinResetThrottle';
import type { PinService } from './pinService';

export interface ParentalPinState {
  /** Undefined until loaded. */
  hasPin: boolean | undefined;
  /** Whether the active profile may set, change and remove the PIN. */
  canManagePin: boolean;
  /** Asks for the PIN if there is one. Returns whether the guarded action may continue. */
  requirePin(reason?: string): Promise<boolean>;
  openPinManager(): void;
  /** Available to every profile, since it requires the account's password. */
  openPinReset(): void;
}

interface Readable<State> {
  getState(): State;
  subscribe(listener: () => void): Unsubscribe;
}

/** Longest wait for the backend to say whether there is a PIN, or whether an unconfirmed change was made. */
const RESPONSE_MS = 10_000;

interface PinStoreServices extends BackendTaskServices {
  storage: KeyValueStorage;
  service: PinService;
  throttle: PinResetThrottle;
  account: Readable<Pick<AuthState, 'user'>>;
  profiles: Readable<Pick<ProfilesState, 'profiles' | 'activeProfile'>>;
  /** Called when another device changes the profiles or the PIN. */
  subscribeProfileSync(listener: () => Promise<void>): Unsubscribe;
  /** Shows why the PIN can't be checked or changed. */
  showMessage(message: string): void;
}

/**
 * State of the account's parental PIN and its two dialogs. The backend is asked whether there is a PIN at every start,
 * after changes on other devices, and before every guarded action. The device stores only the absence of a PIN, so that
 * families without one can leave a kid's profile offline.
 */
export function createPinStore(services: PinStoreServices) {
  const { service, storage, throttle, account, profiles, subscribeProfileSync, showMessage } = services;
  const question = createPinQuestion(service.verifyPin);
  const managerStore = createStore<{ manager: PinManagerState | null; isReset: boolean }>(() => ({
    manager: null,
    isReset: false,
  }));
  /** Incremented with each new result, so that older responses can be dropped. */
  let resultCount = 0;
  /** A change without a response. The backend may have made it, and would then refuse it a second time. */
  let unconfirmed: PinRequest | null = null;

  const mayManage = () => {
    const { profiles: list, activeProfile } = profiles.getState();
    return mayManageParentalPin(
      activeProfile ? { isKid: activeProfile.isKid, isMain: list[0]?.id === activeProfile.id } : undefined,
    );
  };

  function startManager(isReset = managerStore.getState().isReset): void {
    managerStore.setState({ isReset, manager: startPinManager(store.getState().hasPin === true, isReset) });
  }

  const isShown = (request: PinRequest) => managerStore.getState().manager?.request === request;
  const closeManager = () => managerStore.setState({ manager: null });

  function learn(hasPin: boolean | undefined, isManagersOwn = false): void {
    const { hasPin: before } = store.getState();
    resultCount += 1;
    store.setState({ hasPin });
    if (hasPin === false) storage.setItem(HAS_NO_PIN_KEY, '1');
    else if (hasPin) storage.removeItem(HAS_NO_PIN_KEY);
    // If another device has removed the PIN while this one asks for it, the guarded action may continue.
    if (hasPin === false) question.answer(true);
    const startsElsewhere = (hasPin === true) !== (before === true);
    if (startsElsewhere && !isManagersOwn && managerStore.getState().manager) startManager();
  }

  /** Returns the backend's response, or a newer result that arrived meanwhile. */
  async function askAccount(): Promise<boolean> {
    const before = resultCount;
    const hasPin = await service.hasPin();
    if (before === resultCount) learn(hasPin);
    return store.getState().hasPin ?? hasPin;
  }

  const task = createBackendTask(services, {
    name: 'Pin',
    async work() {
      const request = unconfirmed;
      // Not if another change was sent meanwhile: the user would take this success for that one's.
      const wasMade = request !== null && (await isDone(request)) && request === unconfirmed;
      // Doesn't check this change again: a negative result counts as a wrong guess, and ten of them block the PIN.
      if (unconfirmed === request) unconfirmed = null;
      if (wasMade) succeed(request, true);
      else await askAccount();
    },
  });

  async function requirePin(reason?: string): Promise<boolean> {
    const { user } = account.getState();
    // Guests have no PIN.
    if (!user) return true;
    // Not cached, since another device may have set a PIN.
    const result = await withinBudget(askAccount(), RESPONSE_MS, services.clock);
    if (account.getState().user?.id !== user.id) return false;
    if (result) return question.ask(reason);
    // Without a response, uses the last known state, so that families without a PIN can leave a kid's profile offline.
    if (store.getState().hasPin === false) return true;
    showMessage(t("Couldn't check the parental PIN. Check your connection and try again."));
    return false;
  }

  async function isDone({ newPin }: PinRequest): Promise<boolean> {
    const hasPin = await service.hasPin();
    return newPin ? hasPin && service.verifyPin(newPin) : !hasPin;
  }

  /** Sends a change to the backend, even if the manager is closed meanwhile. */
  async function send(request: PinRequest): Promise<void> {
    const profileId = profiles.getState().activeProfile?.id;
    try {
      if (request.newPin) await service.setPin(request.newPin, request, profileId);
      else await service.removePin(request, profileId);
    } catch (failure) {
      if (hasNoResponse(failure)) unconfirmed = request;
      if (unconfirmed && (await withinBudget(isDone(request), RESPONSE_MS, services.clock))) return succeed(request);
      if (!hasNoResponse(failure)) unconfirmed = null;
      if (request.accountPassword && !isKidPinLockedError(failure)) throttle.recordPinResetFailure();
      if (isShown(request)) update((manager) => failRequest(manager, failure));
      // Asks the backend for the current state: it may have made the change, or another device may have set a PIN.
      if (unconfirmed || (!request.currentPin && !request.accountPassword)) void task.run();
      return;
    }
    succeed(request);
  }

  function succeed(request: PinRequest, isLate = false): void {
    unconfirmed = null;
    if (request.accountPassword) throttle.resetPinResetThrottle();
    // `isLate`: the response was lost, and the change was confirmed later. The open manager then shows the success,
    // unless the user is making another change.
    const current = managerStore.getState().manager;
    const newPin = current?.request ? current.request.newPin : current?.newPin || request.newPin;
    const wasShown = isShown(request) || (isLate && newPin === request.newPin);
    if (wasShown) update((manager) => completeRequest({ ...manager, request }, mayManage()));
    learn(request.newPin !== undefined, wasShown);
  }

  function update(change: (manager: PinManagerState) => PinManagerState | null): void {
    const { manager: before } = managerStore.getState();
    if (!before) return;
    const manager = change(before);
    managerStore.setState({ manager });
    if (manager?.request && manager.request !== before.request) void send(manager.request);
  }

  const store = createStore<ParentalPinState>(() => ({
    hasPin: undefined,
    canManagePin: mayManage(),
    requirePin,
    openPinManager() {
      if (mayManage()) startManager(false);
      else showMessage(kidPinLockedText());
    },
    openPinReset: () => startManager(true),
  }));

  /** Follows the account and the active profile until the returned function is called. */
  function connect(): Unsubscribe {
    let knownId: string | undefined;
    const followAccount = () => {
      const { user } = account.getState();
      if (user?.id === knownId) return;
      knownId = user?.id;
      unconfirmed = null;
      question.answer(false);
      closeManager();
      learn(user && storage.getItem(HAS_NO_PIN_KEY) ? false : undefined);
      task.reset();
      if (user) void task.run();
    };
    followAccount();
    const ends = [
      account.subscribe(followAccount),
      task.connect(),
      subscribeProfileSync(async () => void (account.getState().user && (await task.run()))),
      profiles.subscribe(() => store.setState({ canManagePin: mayManage() })),
    ];
    return () => {
      for (const end of ends) end();
    };
  }

  return {
    store,
    connect,
    question: {
      ...question,
      /** Cancels the question and opens the reset of the PIN. */
      forgot() {
        question.answer(false);
        startManager(true);
      },
    },
    manager: {
      store: managerStore,
      close: closeManager,
      choose: (mode: 'change' | 'remove' | 'forgot') => update((manager) => chooseFromMenu(manager, mode)),
      typeDigit: (digit: string) => update((manager) => typeDigit(manager, digit)),
      deleteDigit: () => update(deleteDigit),
      typePassword: (password: string) => update((manager) => ({ ...manager, password })),
      continueWithPassword: (way: 'newPin' | 'turnOff') =>
        update((manager) => continueWithPassword(manager, way, throttle.pinResetLockRemainingMs())),
    },
  };
}

export type PinDialogs = Pick<ReturnType<typeof createPinStore>, 'question' | 'manager'>;
