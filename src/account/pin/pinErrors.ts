import { t } from '#/i18n/messages';
import { responseBody } from '../failureText';
import { throttledText } from './pinResetThrottle';

/** Error code when a kid's profile tries to change the PIN. */
const KID_PROFILE_PIN_LOCKED_CODE = 'KID_PROFILE_PIN_LOCKED';
export const kidPinLockedText = (): string => t('Only a grown-up profile can set or change the parental PIN.');

export const isKidPinLockedError = (failure: unknown): boolean =>
  responseBody(failure).code === KID_PROFILE_PIN_LOCKED_CODE;

/** The backend's message key for a missing PIN, and also for a wrong one. */
const PIN_REQUIRED_KEY = 'api.errors.currentPinOrAccountPasswordIs';

export function pinErrorText(failure: unknown, fallback: string, sentPin?: string): string {
  const { error, message, messageKey } = responseBody(failure);
  if (sentPin && messageKey === PIN_REQUIRED_KEY) return t('Incorrect PIN. Try again.');
  const said = [throttledText(failure), error, message].find((text) => typeof text === 'string' && text.trim() !== '');
  if (typeof said === 'string') return said;
  return isKidPinLockedError(failure) ? kidPinLockedText() : fallback;
}

/** Whether the active profile may change the PIN. */
export function mayManageParentalPin(profile?: { isKid: boolean; isMain: boolean }): boolean {
  return !profile?.isKid || profile.isMain;
}

export const pinResetLabel = (canManagePin: boolean): string =>
  canManagePin ? t('Forgot PIN?') : t('Forgot PIN? Reset with your account password');
