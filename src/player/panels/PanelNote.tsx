import { Text } from 'react-native';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

/** Explains why a panel is empty or incomplete. */
export function PanelNote({ text }: { text: string }) {
  const styles = useThemedStyles(themedStyles);
  return <Text style={styles.note}>{text}</Text>;
}

const themedStyles = themed((colors) => ({
  note: { padding: 12, color: colors.textSecondary, fontSize: 13, lineHeight: 19, textAlign: 'center' },
}));
