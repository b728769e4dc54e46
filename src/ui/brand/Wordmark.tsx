import { Image, type ImageStyle, type StyleProp, useWindowDimensions } from 'react-native';
import { useTheme } from '#/ui/theme/useThemedStyles';
import { useWinter } from '../winter/winterSeason';
import { WINTER_APP_ICON } from './appIcons';
import { brandImage } from './brandImages';

const ASPECT = { full: 2.8, mark: 1 };
const WIDEST_SHARE_OF_WINDOW = 0.66;

interface WordmarkProps {
  /** The app's name with its symbol, or the symbol alone. */
  variant?: 'full' | 'mark';
  height?: number;
  style?: StyleProp<ImageStyle>;
  /** For screens before sign-in, where no profile has chosen a look: uses winter colours whenever it is the season. */
  beforeSignIn?: boolean;
}

export function Wordmark({ variant = 'full', height = 44, style, beforeSignIn = false }: WordmarkProps) {
  const { palette } = useTheme();
  const { render, active } = useWinter();
  const window = useWindowDimensions();
  const aspect = ASPECT[variant];
  const width = Math.min(height * aspect, WIDEST_SHARE_OF_WINDOW * window.width);
  const look = render || (beforeSignIn && active) ? WINTER_APP_ICON : palette.id;
  return (
    <Image
      source={brandImage(variant === 'full' ? 'wordmark' : 'mark', look)}
      resizeMode="contain"
      role="img"
      aria-label="Kinzo"
      style={[{ width, height: width / aspect, alignSelf: 'center' }, style]}
    />
  );
}
