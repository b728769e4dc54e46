import { StyleSheet, Text } from 'react-native';

/** Invisible text that screen readers announce whenever it changes. */
export const LiveRegion = ({ text }: { text: string }) => (
  <Text role="status" style={styles.unseen}>
    {text}
  </Text>
);

const styles = StyleSheet.create({
  unseen: { position: 'absolute', width: 1, height: 1, overflow: 'hidden', opacity: 0, pointerEvents: 'none' },
});
