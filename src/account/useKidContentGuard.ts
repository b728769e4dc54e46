import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useRootNavigation } from '#/app/routes';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { ShieldAlert } from '#/ui/icons/icons';
import { useProfiles } from './ProfileProvider';

/** Whether a kid must not see a title. Answers by the title's own facts. */
export type IsKidBlocked = (type: string, id: string) => Promise<boolean>;

/**
 * For screens that show one title: on a kid's profile they close again, with a word why, when the title is not for
 * kids. A title that nothing can be found out about stays open.
 */
export function useKidContentGuard(id: string, type: string, isKidBlocked: IsKidBlocked): { blocked: boolean } {
  const isKid = useProfiles((state) => state.activeProfile?.isKid ?? false);
  const { showDialog } = useDialog();
  const navigation = useRootNavigation();
  const [blocked, setBlocked] = useState(false);
  const wasBlocked = useRef(false);

  const ask = useEffectEvent(isKidBlocked);
  const block = useEffectEvent(() => {
    if (wasBlocked.current) return;
    wasBlocked.current = true;
    setBlocked(true);
    showDialog({ title: t('~fbdk1y'), message: t('~1ph07n2'), icon: ShieldAlert });
    if (navigation.canGoBack()) navigation.goBack();
  });

  useEffect(() => {
    if (!isKid || !id || (type !== 'movie' && type !== 'series') || wasBlocked.current) return;
    let isCurrent = true;
    ask(type, id).then(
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
