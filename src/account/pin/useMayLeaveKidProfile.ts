import { t } from '#/i18n/messages';
import { useProfiles } from '../ProfileProvider';
import { useParentalPin } from './ParentalPinProvider';

/** Every way out of a kid's profile asks here first: another profile, and signing out, after which anyone is a guest. */
export function useMayLeaveKidProfile(): () => Promise<boolean> {
  const isKidMode = useProfiles((state) => state.isKidMode);
  const { requirePin } = useParentalPin();
  return async () => !isKidMode || requirePin(t('Enter the parental PIN to leave the kid profile.'));
}
