import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { CountBadge } from '#/ui/controls/CountBadge';
import { NimboButton, type NimboButtonKind } from '#/ui/controls/NimboButton';
import { SegmentedPills, type SegmentedPillsProps } from '#/ui/controls/SegmentedPills';
import { Play, Plus } from '#/ui/icons/icons';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { Examples, Section } from '../Section';

const kinds: NimboButtonKind[] = ['primary', 'secondary', 'danger', 'text'];

export default function Controls() {
  return (
    <>
      <Section title="Buttons">
        {kinds.map((kind) => (
          <Examples key={kind}>
            <NimboButton kind={kind} label="Play" />
            <NimboButton kind={kind} label="With an icon" icon={kind === 'text' ? Plus : Play} />
            <NimboButton kind={kind} label="Busy" busy />
            <NimboButton kind={kind} label="Disabled" disabled />
            {kind === 'text' && <NimboButton kind={kind} label="Muted" muted />}
          </Examples>
        ))}
        <NimboButton
          label="As wide as its place, with a label that is longer than any button should have"
          icon={Play}
        />
      </Section>
      <Section title="Pills">
        <Pills names={['Upcoming', 'Recent']} />
        <Pills names={['Kinzo', 'Trakt', 'Simkl']} commitOnPress={(value) => value === 'Simkl'} />
        <Pills names={['None', 'Shadow', 'Outline', 'Box']} dense />
        <Pills names={['My library', 'Trakt', 'Simkl', 'AniList', 'Media servers', 'Letterboxd']} scrollWhenCrowded />
        <Pills names={['One', 'Two', 'Three']} scrollWhenCrowded />
      </Section>
      <Section title="Counts">
        <Examples>
          {[0, 1, 12, 99, 100].map((count) => (
            <View key={count} style={styles.count}>
              <CountBadge count={count} />
            </View>
          ))}
        </Examples>
      </Section>
    </>
  );
}

function Pills({ names, ...look }: { names: string[] } & Partial<SegmentedPillsProps>) {
  const [value, setValue] = useState(names[0] ?? '');
  const { textMuted } = useThemeColors();
  return (
    <View style={styles.pills}>
      <SegmentedPills
        {...look}
        aria-label={names.join(', ')}
        options={names.map((name) => ({ value: name, label: name }))}
        value={value}
        onChange={setValue}
      />
      <Text style={{ color: textMuted }}>Adopted: {value}</Text>
    </View>
  );
}

const styles = StyleSheet.create({ count: { minWidth: 4 }, pills: { gap: 6 } });
