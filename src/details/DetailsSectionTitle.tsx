import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import RowAccent from '#/cards/rows/RowAccent';
import { colors } from '#/ui/theme/colors';

export function DetailsSectionTitle({ title, style }: { title: string; style?: StyleProp<ViewStyle> }) {
  return (
    <View style={[styles.line, style]}>
      <RowAccent />
      <Text role="heading" aria-level={2} numberOfLines={1} style={styles.title}>
        {title}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  line: { flexDirection: 'row', alignItems: 'center', marginBottom: 12 },
  title: { flexShrink: 1, color: colors.text, fontSize: 20, lineHeight: 26, fontWeight: '700' },
});
