import { StyleSheet, Text, View } from 'react-native';
import * as icons from '#/ui/icons/icons';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { Examples, Section } from '../Section';

export default function Icons() {
  const { text, primary, textMuted } = useThemeColors();
  return (
    <Section title={`${Object.keys(icons).length} icons`}>
      <Examples>
        {Object.entries(icons).map(([name, Icon]) => (
          <View key={name} style={styles.icon}>
            <Icon color={text} />
            <Icon color={primary} size={16} />
            <Text numberOfLines={1} style={[styles.name, { color: textMuted }]}>
              {name}
            </Text>
          </View>
        ))}
      </Examples>
      <Section title="Filled lines, thin lines, a solid shape in another colour">
        <Examples>
          <icons.FastForward size={48} color={primary} fill="#fff" />
          <icons.Search size={48} color={text} strokeWidth={1.2} />
          <icons.Star size={48} color={text} fill={primary} />
        </Examples>
      </Section>
    </Section>
  );
}

const styles = StyleSheet.create({
  icon: { width: 68, alignItems: 'center', gap: 4 },
  name: { fontSize: 9, maxWidth: '100%' },
});
