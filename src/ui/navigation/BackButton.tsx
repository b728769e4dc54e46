import { t } from '#/i18n/messages';
import { RoundButton } from '../form/RoundButton';
import { ArrowLeft } from '../icons/icons';
import { useRootNavigation } from './routes';

interface BackButtonProps {
  label?: string;
  hitSlop?: number;
  onPress?: () => void;
}

/** The back arrow in a screen's heading. Leaves the screen unless `onPress` is given. */
export function BackButton({ label = t('Go back'), onPress, ...more }: BackButtonProps) {
  const navigation = useRootNavigation();
  return <RoundButton icon={ArrowLeft} label={label} {...more} onPress={onPress ?? (() => navigation.goBack())} />;
}
