import type { ReactNode } from 'react';
import { ScrollView, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';

/** A scrolling view cuts off what stands over its edges. With this much more of it, a focused button keeps its ring. */
const RING_ROOM = 5;

/** The content of a dialog or sheet: it scrolls once it is taller than its surface may be. */
export function ContentScroll({ style, children }: { style?: StyleProp<ViewStyle>; children: ReactNode }) {
  return (
    <ScrollView
      bounces={false}
      keyboardShouldPersistTaps="handled"
      style={styles.scroll}
      contentContainerStyle={[styles.content, style]}
    >
      {children}
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  scroll: { flexGrow: 0, margin: -RING_ROOM },
  content: { padding: RING_ROOM },
});
