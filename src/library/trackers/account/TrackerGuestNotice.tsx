import { t } from '#/i18n/messages';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { Link2 } from '#/ui/icons/icons';

/** Replaces a tracker's page and lists for guests. No sign-up button: the account backend may not offer the tracker. */
export function TrackerGuestNotice({ name }: { name: string }) {
  return (
    <ScreenNotice
      plain
      icon={Link2}
      title={t('Needs a Kinzo account')}
      text={t('Not every account server offers {name}.', { name })}
    />
  );
}
