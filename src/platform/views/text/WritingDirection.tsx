import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';

/** Sets the direction by which styles resolve `start` and `end`: the nearest `dir` of a view counts, not the page's. */
export function WritingDirection({ direction, children }: { direction: 'ltr' | 'rtl'; children: ReactNode }) {
  if (direction === 'ltr') return children;
  return (
    <View {...{ dir: direction }} style={styles.fill}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
