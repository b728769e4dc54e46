import { View } from 'react-native';
import { Check } from '#/ui/icons/icons';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { BADGE, CORNER_BADGE } from './BadgePlate';

export function FinishedBadge() {
  const styles = useThemedStyles(themedStyles);
  const { textDark } = useThemeColors();
  return (
    <View style={styles.badge}>
      <Check size={12} color={textDark} strokeWidth={3.4} />
    </View>
  );
}

const themedStyles = themed((colors) => ({
  badge: {
    ...CORNER_BADGE,
    top: BADGE.inset,
    start: BADGE.inset,
    backgroundColor: colors.primary,
    boxShadow: '0 1px 4px rgba(0, 0, 0, 0.45)',
  },
}));
