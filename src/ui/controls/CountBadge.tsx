import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { radius } from '#/ui/theme/layoutTokens';

/**
 * A small red count, positioned by its caller. Hidden from screen readers: the label of its control includes the count.
 */
export function CountBadge({
  count,
  most = 99,
  style,
}: {
  count: number;
  most?: number;
  style?: StyleProp<ViewStyle>;
}) {
  if (count <= 0) return null;
  return (
    <View aria-hidden style={[styles.badge, style]}>
      <Text allowFontScaling={false} style={styles.count}>
        {count > most ? `${most}+` : count}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  badge: {
    minWidth: 16,
    height: 16,
    paddingHorizontal: 4,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: '#ef4444',
    pointerEvents: 'none',
  },
  count: { color: '#fff', fontSize: 10, fontWeight: '700', lineHeight: 14, includeFontPadding: false },
});
