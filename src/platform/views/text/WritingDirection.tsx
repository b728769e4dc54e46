import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';

/** Sets the children's writing direction. Styles resolve `start` and `end` by the nearest view's `dir`. */
export function WritingDirection({ direction, children }: { direction: 'ltr' | 'rtl'; children: ReactNode }) {
  if (direction === 'ltr') return children;
  return (
    <View {...{ dir: direction }} style={styles.fill}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
