import { useState } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { NimboButton } from '#/ui/controls/NimboButton';
import { LoadingHeroBase } from '#/ui/motion/LoadingHeroBase';
import { NimboAurora } from '#/ui/motion/NimboAurora';
import { NimboIn } from '#/ui/motion/NimboIn';
import { NimboSwap } from '#/ui/motion/NimboSwap';
import { NimboSkeleton, PosterGridSkeleton } from '#/ui/motion/skeletons';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { Examples, Section } from '../Section';

const indexes = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11];

export default function Motion() {
  const { text, darkBackground, surfaceBackground } = useThemeColors();
  const { height } = useWindowDimensions();
  const [run, setRun] = useState(0);
  return (
    <>
      <Section title="Arriving and replaced content">
        <Examples key={run}>
          {indexes.map((index) => (
            <NimboIn key={index} index={index} style={[styles.block, { backgroundColor: surfaceBackground }]}>
              <Text style={{ color: text }}>{index}</Text>
            </NimboIn>
          ))}
        </Examples>
        <NimboSwap swapKey={run} style={[styles.pane, { backgroundColor: surfaceBackground }]}>
          <Text style={{ color: text }}>{`Pane ${run}`}</Text>
        </NimboSwap>
        <NimboButton label="Again" onPress={() => setRun(run + 1)} />
      </Section>
      <Section title="Hero">
        <LoadingHeroBase height={Math.round(height * 0.52)} background={darkBackground}>
          <View style={styles.logo}>
            <NimboSkeleton width={220} height={60} />
          </View>
        </LoadingHeroBase>
      </Section>
      <Section title="Cards">
        <PosterGridSkeleton columns={4} rows={1} gap={12} />
        <PosterGridSkeleton columns={2} rows={1} shape="landscape" />
      </Section>
      <Section title="Aurora">
        <View style={{ height, overflow: 'hidden' }}>
          <NimboAurora />
        </View>
      </Section>
    </>
  );
}

const styles = StyleSheet.create({
  block: { width: 44, height: 44, borderRadius: 8, alignItems: 'center', justifyContent: 'center' },
  pane: { padding: 24, borderRadius: 14 },
  logo: { flex: 1, alignItems: 'center', justifyContent: 'flex-end', paddingBottom: 40 },
});
