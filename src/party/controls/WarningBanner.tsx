import { Text, View } from 'react-native';
import { AlertTriangle } from '#/ui/icons/icons';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { partyStyles } from './partyStyles';

export function WarningBanner({ text }: { text: string }) {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const { warning } = useThemeColors();
  return (
    <View role="alert" style={[shared.row, styles.banner]}>
      <AlertTriangle size={16} color={warning} />
      <Text style={[shared.body, shared.fill]}>{text}</Text>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  banner: { padding: spacing.md, borderRadius: radius.lg, backgroundColor: withAlpha(colors.warning, 0.16) },
}));
