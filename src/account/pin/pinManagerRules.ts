import { type Message, message, t } from '#/i18n/messages';
import { accountFailureText } from '../failureText';
import { isKidPinLockedError, kidPinLockedText, pinErrorText } from './pinErrors';
import { tooManyAttemptsText } from './pinResetThrottle';
import type { PinProof } from './pinService';

export const PIN_LENGTH = 4;

type PinStep = 'menu' | 'current' | 'new' | 'confirm' | 'remove' | 'forgot';
/** "forgot" requires the account's password instead of the PIN. */
type PinMode = 'set' | 'change' | 'remove' | 'forgot';

/** A request to the backend. */
export interface PinRequest extends PinProof {
  /** Undefined removes the PIN. */
  newPin?: string;
}

export interface PinManagerState {
  step: PinStep;
  mode: PinMode;
  /** Digits entered in the current step. */
  entry: string;
  currentPin: string;
  newPin: string;
  password: string;
  /** The pending request, which blocks all input. */
  request: PinRequest | null;
  error?: string;
  success?: string;
}

const UNSAVED = message('Could not save the PIN. Check the current PIN and try again.');
const UNREMOVED = message('Could not remove the PIN. Check the current PIN and try again.');
const WRONG_PASSWORD = message('That password is not correct.');

const emptied = { entry: '', currentPin: '', newPin: '', password: '' };

export function startPinManager(hasPin: boolean, isReset: boolean): PinManagerState {
  const start = { ...emptied, request: null };
  if (!hasPin) return { ...start, step: 'new', mode: 'set' };
  return isReset ? { ...start, step: 'forgot', mode: 'forgot' } : { ...start, step: 'menu', mode: 'change' };
}

const MENU: Record<Exclude<PinMode, 'set'>, PinStep> = { change: 'current', remove: 'remove', forgot: 'forgot' };

export function chooseFromMenu(manager: PinManagerState, mode: keyof typeof MENU): PinManagerState {
  return { ...manager, mode, step: MENU[mode], entry: '', error: undefined, success: undefined };
}

/** The last digit submits the entry. */
export function typeDigit(manager: PinManagerState, digit: string): PinManagerState {
  const { step, entry, request } = manager;
  if (request || entry.length >= PIN_LENGTH || step === 'menu' || step === 'forgot') return manager;
  const typed = { ...manager, entry: entry + digit, error: undefined, success: undefined };
  return typed.entry.length < PIN_LENGTH ? typed : takeEntry(typed);
}

export function deleteDigit(manager: PinManagerState): PinManagerState {
  return manager.request ? manager : { ...manager, entry: manager.entry.slice(0, -1), error: undefined };
}

function takeEntry(manager: PinManagerState): PinManagerState {
  const { step, mode, entry, currentPin, newPin, password } = manager;
  switch (step) {
    case 'current':
      return { ...manager, step: 'new', currentPin: entry, entry: '' };
    case 'new':
      return { ...manager, step: 'confirm', newPin: entry, entry: '' };
    case 'confirm':
      if (entry !== newPin)
        return { ...manager, step: 'new', newPin: '', entry: '', error: t('Those PINs did not match. Try again.') };
      return {
        ...manager,
        request: {
          newPin,
          ...(mode === 'change' && { currentPin }),
          ...(mode === 'forgot' && { accountPassword: password }),
        },
      };
    case 'remove':
      return { ...manager, request: { currentPin: entry } };
    default:
      return manager;
  }
}

/**
 * Continues after the user has entered the account's password. `turnOff` sends it at once, `newPin` later, together
 * with the new PIN.
 */
export function continueWithPassword(
  manager: PinManagerState,
  way: 'newPin' | 'turnOff',
  lockedMs: number,
): PinManagerState {
  const { request, password } = manager;
  if (request) return manager;
  if (lockedMs > 0) return { ...manager, error: tooManyAttemptsText(lockedMs) };
  if (password === '') return { ...manager, error: t('Enter your account password.') };
  if (way === 'turnOff') return { ...manager, error: undefined, request: { accountPassword: password } };
  return { ...manager, step: 'new', mode: 'forgot', entry: '', newPin: '', error: undefined };
}

/** Returns null to close the manager. */
export function completeRequest(manager: PinManagerState, canManagePin: boolean): PinManagerState | null {
  if (!manager.request?.newPin || !canManagePin) return null;
  const success = manager.mode === 'set' ? t('Parental PIN set.') : t('Parental PIN updated.');
  return { ...manager, ...emptied, request: null, step: 'menu', error: undefined, success };
}

/** Returns to the step with the mistake, or to the menu if the profile may not change the PIN. */
export function failRequest(manager: PinManagerState, failure: unknown): PinManagerState {
  const { request, mode } = manager;
  const isLocked = isKidPinLockedError(failure);
  const stopped = { ...manager, request: null, entry: '', newPin: '' };
  // `text` blames the entry, which may have been right if there was no response.
  const orNoResponse = (text: Message) => accountFailureText(failure, t(text));
  if (request?.accountPassword) {
    const step = isLocked && request.newPin ? 'menu' : 'forgot';
    return { ...stopped, step, password: '', error: pinErrorText(failure, orNoResponse(WRONG_PASSWORD)) };
  }
  if (!request?.newPin) {
    return {
      ...stopped,
      step: isLocked ? 'menu' : 'remove',
      error: pinErrorText(failure, orNoResponse(UNREMOVED), request?.currentPin),
    };
  }
  if (isLocked) return { ...stopped, step: 'menu', password: '', error: pinErrorText(failure, kidPinLockedText()) };
  const isChange = mode === 'change';
  return {
    ...stopped,
    step: isChange ? 'current' : 'new',
    ...(isChange && { currentPin: '' }),
    error: pinErrorText(failure, orNoResponse(UNSAVED), request.currentPin),
  };
}
