/*
 * Lays out the gallery's topics: Section puts a heading above its content, and Examples sets
 * things side by side, wrapping when the width runs out.
 */
import type { ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { useThemeColors } from '#/ui/theme/useThemedStyles';

export function Section({ title, children }: { title: string; children: ReactNode }) {
  // Just the heading's colour depends on the look, so the other styles can stay static.
  const { textSecondary } = useThemeColors();
  return (
    <View style={styles.section}>
      <Text role="heading" style={[styles.title, { color: textSecondary }]}>
        {title}
      </Text>
      {children}
    </View>
  );
}

export function Examples({ children }: { children: ReactNode }) {
  return <View style={styles.examples}>{children}</View>;
}

const styles = StyleSheet.create({
  section: { gap: 12, paddingTop: 16 },
  title: { fontFamily: 'Figtree', fontSize: 14, fontWeight: '700' },
  examples: { flexDirection: 'row', flexWrap: 'wrap', gap: 16, alignItems: 'center' },
});
