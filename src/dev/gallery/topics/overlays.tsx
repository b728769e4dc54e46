import { useState } from 'react';
import { StyleSheet, Text, TextInput, View } from 'react-native';
import { ChoiceButton } from '#/ui/dialogs/ChoiceButton';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { SheetHandle } from '#/ui/dialogs/SheetHandle';
import { NimboOverlay, type NimboOverlayProps } from '#/ui/overlay/NimboOverlay';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { Section } from '../Section';

const surfaces = {
  Sheet: { variant: 'sheet', surfaceStyle: { borderTopLeftRadius: 20, borderTopRightRadius: 20, padding: 20 } },
  Dialog: {
    variant: 'dialog',
    containerStyle: { padding: 28 },
    surfaceStyle: { width: '100%', maxWidth: 340, borderRadius: 20, borderWidth: 1, padding: 20 },
  },
  Panel: { variant: 'panel', material: true, surfaceStyle: { width: 320, padding: 20 } },
  Menu: {
    variant: 'raw',
    surfaceStyle: {
      position: 'absolute',
      left: 40,
      top: 160,
      width: 220,
      borderRadius: 20,
      borderWidth: 1,
      padding: 16,
    },
  },
  'Sheet without blur': {
    blurBehind: false,
    surfaceStyle: { borderTopLeftRadius: 20, borderTopRightRadius: 20, padding: 20 },
  },
  'Touches pass beside it': {
    dismissOnScrimPress: false,
    scrimOpacity: 0,
    blurBehind: false,
    surfaceStyle: { borderTopLeftRadius: 20, borderTopRightRadius: 20, padding: 20 },
  },
} satisfies Record<string, Partial<NimboOverlayProps>>;

// Many bright tiles, to see the blur and its cost on a slow machine.
const tiles = Array.from({ length: 240 }, (_, index) => index + 1);

export default function Overlays() {
  const [presses, setPresses] = useState(0);
  return (
    <>
      <Section title="Surfaces">
        {Object.entries(surfaces).map(([name, props]) => (
          <Example key={name} name={name} {...props} />
        ))}
      </Section>
      <Section title="Behind them">
        <ChoiceButton kind="action" label={`Pressed ${presses} times`} onPress={() => setPresses(presses + 1)} />
        <View style={styles.tiles}>
          {tiles.map((tile) => (
            <View key={tile} style={[styles.tile, { backgroundColor: `hsl(${(tile * 47) % 360}, 45%, 38%)` }]}>
              <Text style={styles.tileName}>No. {tile}</Text>
            </View>
          ))}
        </View>
      </Section>
    </>
  );
}

function Example({ name, ...props }: { name: string } & Partial<NimboOverlayProps>) {
  const { text, textSecondary, border } = useThemeColors();
  const { showDialog } = useDialog();
  const [isOpen, setOpen] = useState(false);
  const [note, setNote] = useState('');
  // Empty as soon as the overlay starts to close, as a screen's data can be.
  const content = isOpen ? `Content of ${name}` : '';
  return (
    <>
      <ChoiceButton kind="action" label={name} onPress={() => setOpen(true)} />
      <NimboOverlay {...props} aria-label={name} visible={isOpen} onRequestClose={() => setOpen(false)}>
        {props.variant === undefined || props.variant === 'sheet' ? <SheetHandle style={styles.handle} /> : null}
        <Text role="heading" style={[styles.title, { color: text }]}>
          {content}
        </Text>
        <TextInput
          aria-label="Note"
          placeholder="A note"
          placeholderTextColor={textSecondary}
          value={note}
          onChangeText={setNote}
          style={[styles.input, { color: text, borderColor: border }]}
        />
        <View style={styles.buttons}>
          <ChoiceButton
            kind="confirm"
            label="Ask"
            onPress={() => showDialog({ title: 'Above everything', message: 'Back closes this first.' })}
          />
          <ChoiceButton kind="decline" label="Done" onPress={() => setOpen(false)} />
        </View>
      </NimboOverlay>
    </>
  );
}

const styles = StyleSheet.create({
  tiles: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  tile: { width: 88, height: 124, borderRadius: 14, padding: 8, justifyContent: 'flex-end' },
  tileName: { color: '#fff', fontSize: 12, fontWeight: '700' },
  handle: { marginBottom: 14 },
  title: { fontSize: 17, fontWeight: '700', marginBottom: 10 },
  input: { borderWidth: 1, borderRadius: 14, padding: 12, fontSize: 15 },
  buttons: { gap: 10, marginTop: 14 },
});
