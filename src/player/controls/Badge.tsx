import type { ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { radius } from '#/ui/theme/layoutTokens';

interface BadgeProps {
  text: string;
  /** Read by screen readers instead of `text`. */
  label?: string;
  dotColor?: string;
  icon?: ReactNode;
}

export function Badge({ text, label = text, dotColor, icon }: BadgeProps) {
  return (
    <View role="img" aria-label={label} style={styles.badge}>
      {dotColor && <View style={[styles.dot, { backgroundColor: dotColor }]} />}
      {icon}
      <Text numberOfLines={1} style={styles.text}>
        {text}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  badge: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    paddingHorizontal: 10,
    paddingVertical: 5,
    borderRadius: radius.full,
    backgroundColor: 'rgba(255, 255, 255, 0.14)',
  },
  dot: { width: 7, height: 7, borderRadius: radius.full },
  text: { color: '#fff', fontSize: 11, fontWeight: '800', letterSpacing: 0.3 },
});
