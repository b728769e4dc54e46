import { t } from '#/i18n/messages';
import { RoundButton } from '../form/RoundButton';
import { ArrowLeft } from '../icons/icons';
import { useRootNavigation } from './routes';

/** The arrow in a screen's heading. It leaves the screen, unless the screen has a way back of its own. */
export function BackButton({ onPress }: { onPress?: () => void }) {
  const navigation = useRootNavigation();
  return <RoundButton icon={ArrowLeft} label={t('~1ccas5j')} onPress={onPress ?? (() => navigation.goBack())} />;
}
