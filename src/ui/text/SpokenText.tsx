import { StyleSheet, Text } from 'react-native';

/** What a screen reader says by itself when it changes, where people who see can tell without words. */
export const SpokenText = ({ text }: { text: string }) => (
  <Text role="status" style={styles.unseen}>
    {text}
  </Text>
);

const styles = StyleSheet.create({
  unseen: { position: 'absolute', width: 1, height: 1, overflow: 'hidden', opacity: 0, pointerEvents: 'none' },
});
