import { t } from '#/i18n/messages';
import { RoundButton } from '../form/RoundButton';
import { ArrowLeft } from '../icons/icons';
import { useRootNavigation } from './routes';

interface BackButtonProps {
  label?: string;
  reach?: number;
  onPress?: () => void;
}

/** The arrow in a screen's heading. It leaves the screen, unless the screen has a way back of its own. */
export function BackButton({ label = t('Go back'), onPress, ...more }: BackButtonProps) {
  const navigation = useRootNavigation();
  return <RoundButton icon={ArrowLeft} label={label} {...more} onPress={onPress ?? (() => navigation.goBack())} />;
}
