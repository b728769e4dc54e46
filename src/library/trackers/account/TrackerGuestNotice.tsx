import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { Link2 } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';

/** Replaces a tracker's page and lists for guests. Only the account backend knows whether it offers the tracker. */
export function TrackerGuestNotice({ name }: { name: string }) {
  const navigation = useRootNavigation();
  return (
    <ScreenNotice
      plain
      icon={Link2}
      title={t('Needs a Kinzo account')}
      text={t('Not every account server offers {name}.', { name })}
    >
      <NimboButton label={t('Create free account')} onPress={() => navigation.navigate('Auth', { mode: 'signup' })} />
    </ScreenNotice>
  );
}
