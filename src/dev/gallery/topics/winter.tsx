import { ScrollView, StyleSheet, Text, View } from 'react-native';
import { SettingsProvider } from '#/core/settings/SettingsProvider';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { CANDY_CANE_STYLE } from '#/ui/winter/candyCane';
import { SnowListEdge } from '#/ui/winter/SnowListEdge';
import { useSnowScroll, WinterSnow } from '#/ui/winter/WinterSnow';
import { WinterSnowCap } from '#/ui/winter/WinterSnowCap';
import { Examples, Section } from '../Section';

const CARDS = Array.from({ length: 24 }, (_, index) => index);

export default function Winter() {
  const colors = useThemeColors();
  const { scrollY, scrollProps } = useSnowScroll();

  return (
    <SettingsProvider profileId={null}>
      <Section title="A screen with a list">
        <View style={[styles.screen, { backgroundColor: colors.darkBackground }]}>
          <WinterSnow fill scrollY={scrollY} />
          <View style={styles.list}>
            <ScrollView {...scrollProps} contentContainerStyle={styles.cards} aria-label="Snowy list">
              {CARDS.map((card) => (
                <View key={card} style={[styles.card, { backgroundColor: colors.darkCard }]} />
              ))}
            </ScrollView>
            <SnowListEdge scrollY={scrollY} />
          </View>
        </View>
      </Section>
      <Section title="Snow caps and candy canes">
        <Examples>
          {[40, 72, 120].map((diameter) => (
            <View key={diameter}>
              <View
                style={{ width: diameter, height: diameter, borderRadius: diameter, backgroundColor: colors.secondary }}
              />
              <WinterSnowCap diameter={diameter} />
            </View>
          ))}
          <View style={[styles.accent, CANDY_CANE_STYLE]} />
          <View style={[styles.bar, CANDY_CANE_STYLE]} />
        </Examples>
      </Section>
      <Section title="The upper part of a screen">
        <View style={[styles.screen, { backgroundColor: colors.darkBackground }]}>
          <WinterSnow />
          <Text style={{ color: colors.text }}>Profiles</Text>
        </View>
      </Section>
    </SettingsProvider>
  );
}

const styles = StyleSheet.create({
  // As wide as the window, like the snow. Snow beyond the edge of a narrower view would take longer to draw than the
  // visible part.
  screen: { height: 560, marginHorizontal: -16, overflow: 'hidden' },
  list: { flex: 1, marginTop: 60 },
  cards: { flexDirection: 'row', flexWrap: 'wrap', gap: 16, padding: 16 },
  card: { width: 104, height: 150, borderRadius: 14 },
  accent: { width: 4, height: 24, borderRadius: 2 },
  bar: { width: 160, height: 4, borderRadius: 2 },
});
