import { createStore } from 'zustand/vanilla';
import { RequestFailure } from '#/core/requests/requestClient';
import { t } from '#/i18n/messages';
import { pinErrorText } from './pinErrors';
import { PIN_LENGTH } from './pinManagerRules';
import type { PinService } from './pinService';

interface PinQuestion {
  isAsked: boolean;
  /** Text that says why the PIN is needed. */
  reason?: string;
  entry: string;
  isChecking: boolean;
  error?: string;
}

const blank = { entry: '', isChecking: false, error: undefined };

/** Asks for the PIN. A new question cancels the pending one. */
export function createPinQuestion(verifyPin: PinService['verifyPin']) {
  const store = createStore<PinQuestion>(() => ({ ...blank, isAsked: false }));
  let settle: ((mayGoOn: boolean) => void) | null = null;

  function respond(mayGoOn: boolean): void {
    const waiting = settle;
    settle = null;
    store.setState({ isAsked: false });
    waiting?.(mayGoOn);
  }

  function ask(reason?: string): Promise<boolean> {
    respond(false);
    store.setState({ ...blank, isAsked: true, reason });
    return new Promise((resolve) => {
      settle = resolve;
    });
  }

  async function check(pin: string): Promise<void> {
    const asked = settle;
    store.setState({ isChecking: true });
    let error = t('Incorrect PIN. Try again.');
    try {
      if (await verifyPin(pin)) {
        // A late result must not answer a newer question: a kid may have the device by now.
        if (asked === settle) respond(true);
        return;
      }
    } catch (failure) {
      // A throttled backend refuses even the right PIN, so the error says how long to wait.
      const isThrottled = failure instanceof RequestFailure && failure.response?.status === 429;
      error = isThrottled
        ? pinErrorText(failure, t('Could not check the PIN. Try again.'))
        : t('Could not check the PIN. Try again.');
    }
    if (asked === settle) store.setState({ ...blank, error });
  }

  return {
    store,
    ask,
    answer: respond,
    typeDigit(digit: string): void {
      const { isAsked, entry, isChecking } = store.getState();
      if (!isAsked || isChecking || entry.length >= PIN_LENGTH) return;
      store.setState({ entry: entry + digit, error: undefined });
      if (entry.length + 1 === PIN_LENGTH) void check(entry + digit);
    },
    deleteDigit(): void {
      const { entry, isChecking } = store.getState();
      if (!isChecking) store.setState({ entry: entry.slice(0, -1), error: undefined });
    },
  };
}
