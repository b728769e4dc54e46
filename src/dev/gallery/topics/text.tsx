import { type ComponentRef, useRef, useState } from 'react';
import { StyleSheet, Text, TextInput, View } from 'react-native';
import { SegmentedPills } from '#/ui/controls/SegmentedPills';
import { FitLabel } from '#/ui/text/FitLabel';
import { useKeyboardOverlap } from '#/ui/text/keyboardOverlap';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { Section } from '../Section';

const LABELS = ['Continue watching', 'Bildschirmorientierung', 'Wiedergabe-einstellungen', 'Sous-titres automatiques'];
const WIDTHS = ['140', '90', '72', '40'];

export default function TextFit() {
  const { text, surfaceBackground, textMuted } = useThemeColors();
  const [width, setWidth] = useState('90');
  const field = useRef<ComponentRef<typeof View>>(null);
  const overlap = useKeyboardOverlap(field);
  return (
    <>
      <Section title="Labels that keep their words whole">
        <SegmentedPills
          dense
          options={WIDTHS.map((value) => ({ value, label: value }))}
          value={width}
          onChange={setWidth}
        />
        {LABELS.map((label) => (
          <View key={label} style={[styles.place, { width: Number(width), backgroundColor: surfaceBackground }]}>
            <FitLabel style={[styles.label, { color: text }]}>{label}</FitLabel>
          </View>
        ))}
      </Section>
      <Section title="Keyboard">
        <View ref={field}>
          <TextInput aria-label="Field" style={[styles.field, { color: text, backgroundColor: surfaceBackground }]} />
        </View>
        <Text style={{ color: textMuted }}>{`Covered: ${overlap}`}</Text>
      </Section>
    </>
  );
}

const styles = StyleSheet.create({
  place: { borderRadius: 8, paddingVertical: 6 },
  label: { fontSize: 15, fontWeight: '700', textAlign: 'center' },
  field: { padding: 12, borderRadius: 8 },
});
