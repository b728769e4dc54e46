import type { ReactNode } from 'react';
import { type StyleProp, Text, View, type ViewStyle } from 'react-native';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';
import { IconCircle } from '../icons/IconCircle';

interface EmptyListProps {
  icon: Icon;
  title: string;
  text: string;
  /** For use as a screen's only content. */
  large?: boolean;
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
}

/** Replaces a list that has no entries yet. */
export function EmptyList({ icon, title, text, large = false, style, children }: EmptyListProps) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={[styles.block, style]}>
      <IconCircle icon={icon} size={large ? 88 : 72} iconSize={large ? 40 : 32} style={styles.icon} />
      <Text role="heading" aria-level={2} style={styles.title}>
        {title}
      </Text>
      <Text style={[styles.text, large && styles.narrow]}>{text}</Text>
      {children}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  block: { alignItems: 'center' },
  icon: { marginBottom: spacing.lg },
  title: { color: colors.text, fontSize: 18, fontWeight: '800', textAlign: 'center' },
  narrow: { maxWidth: 320 },
  text: { marginTop: 6, color: colors.textSecondary, fontSize: 14, lineHeight: 20, textAlign: 'center' },
}));
