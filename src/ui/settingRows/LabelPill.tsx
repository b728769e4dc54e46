import { Text } from 'react-native';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

/** A word after a label, such as "NEW". If `quiet`, the pill is tinted rather than filled. */
export function LabelPill({ text, quiet = false }: { text: string; quiet?: boolean }) {
  const styles = useThemedStyles(themedStyles);
  return <Text style={[styles.pill, quiet && styles.quiet]}>{text}</Text>;
}

const themedStyles = themed((colors) => ({
  pill: {
    paddingVertical: 2,
    paddingHorizontal: 7,
    borderRadius: radius.full,
    backgroundColor: colors.primary,
    color: colors.textDark,
    fontSize: 10,
    fontWeight: '800',
    letterSpacing: 0.5,
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  quiet: { backgroundColor: colors.primaryMuted, color: colors.primary },
}));
