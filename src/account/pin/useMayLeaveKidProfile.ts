import { t } from '#/i18n/messages';
import { useProfiles } from '../ProfileProvider';
import { useParentalPin } from './ParentalPinProvider';

/** Asks for the PIN before a kid's profile is left by switching or by signing out. */
export function useMayLeaveKidProfile(): () => Promise<boolean> {
  const isKidMode = useProfiles((state) => state.isKidMode);
  const { requirePin } = useParentalPin();
  return async () => !isKidMode || requirePin(t('Enter the parental PIN to leave the kid profile.'));
}
