import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { ShieldAlert } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { catalogService } from './catalogService';

/**
 * On a kid's profile, closes a title's screen with a message if the title isn't for kids. Titles without any
 * information stay open. If the file itself is hidden from the profile (`withheld`), the screen always closes.
 */
export function useKidContentGuard(id: string, type: string, withheld = false): { blocked: boolean } {
  const isKid = useProfiles((state) => state.activeProfile?.isKid ?? false);
  const { showDialog } = useDialog();
  const navigation = useRootNavigation();
  const [blocked, setBlocked] = useState(false);
  const wasBlocked = useRef(false);

  const block = useEffectEvent(() => {
    if (wasBlocked.current) return;
    wasBlocked.current = true;
    setBlocked(true);
    showDialog({
      title: t('Not available on this profile'),
      message: t('This title is not available on a kid profile. Ask the account owner to switch profiles to watch it.'),
      icon: ShieldAlert,
    });
    if (navigation.canGoBack()) navigation.goBack();
  });

  useEffect(() => {
    if (isKid && withheld) block();
  }, [isKid, withheld]);

  useEffect(() => {
    if (!isKid || !id || (type !== 'movie' && type !== 'series') || wasBlocked.current) return;
    let isCurrent = true;
    catalogService.isKidBlocked(type, id).then(
      (isBlocked) => {
        if (isBlocked && isCurrent) block();
      },
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [isKid, id, type]);

  return { blocked };
}
