import type { ReactNode } from 'react';
import { ScrollView, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';

/** Padding for focus rings, which a scroll view clips at its edges. */
const RING_ROOM = 5;

/** Content of a dialog or sheet. Scrolls if it is too tall for its surface. */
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
