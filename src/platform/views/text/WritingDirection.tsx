import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';

/** Styles turn `start` and `end` into sides by the nearest view that names a direction, and never ask the page. */
export function WritingDirection({ direction, children }: { direction: 'ltr' | 'rtl'; children: ReactNode }) {
  if (direction === 'ltr') return children;
  return (
    <View {...{ dir: direction }} style={styles.fill}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
