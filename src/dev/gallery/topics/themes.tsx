import { StyleSheet, Text, View } from 'react-native';
import { useTheme } from '#/ui/theme/useThemedStyles';
import { Examples, Section } from '../Section';

export default function Themes() {
  const { palette, colors } = useTheme();
  return (
    <>
      <Text style={[styles.name, { color: palette.primary }]}>{palette.name}</Text>
      <Text style={[styles.text, { color: colors.textSecondary }]}>{palette.description}</Text>
      <Section title="Colours by role">
        <Examples>
          {Object.entries(colors).map(([role, value]) => (
            <View key={role} style={styles.role}>
              <View style={[styles.swatch, { backgroundColor: value, borderColor: colors.border }]} />
              <Text style={[styles.text, { color: colors.text }]}>{role}</Text>
              <Text style={[styles.text, { color: colors.textMuted }]}>{value}</Text>
            </View>
          ))}
        </Examples>
      </Section>
    </>
  );
}

const styles = StyleSheet.create({
  name: { fontFamily: 'Figtree', fontSize: 28, fontWeight: '900' },
  text: { fontFamily: 'Figtree', fontSize: 11 },
  role: { width: 108 },
  swatch: { height: 44, borderRadius: 8, borderWidth: 1, marginBottom: 4 },
});
