import { useState } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { KinzoBackdropBlur } from '#/platform/views/KinzoBackdropBlur';
import { KinzoFadeEraser } from '#/platform/views/KinzoFadeEraser';

const BARS = Array.from({ length: 120 }, (_, index) => index);

/** A slightly transparent dialog that blurs stripes, and a picture that fades out at the bottom. */
export default function EffectsPage() {
  const [open, setOpen] = useState(false);
  return (
    <View style={styles.page}>
      <View nativeID="stripes" style={styles.page}>
        {BARS.map((bar) => (
          <View key={bar} style={[styles.bar, bar % 2 === 0 && styles.light]} />
        ))}
      </View>
      <View style={[StyleSheet.absoluteFill, styles.layer, { opacity: open ? 254 / 255 : 0 }]}>
        <View role="dialog" style={[styles.dialog, { transform: [{ scale: open ? 1 : 0.92 }] }]}>
          {KinzoBackdropBlur && <KinzoBackdropBlur sourceNativeId="stripes" sigma={12} />}
          <Text style={styles.text}>Glass</Text>
        </View>
      </View>
      <View aria-label="Fading" style={styles.fading}>
        <View style={[StyleSheet.absoluteFill, styles.picture]} />
        <KinzoFadeEraser solid={0.4} />
      </View>
      <Pressable role="button" style={styles.button} onPress={() => setOpen(!open)}>
        <Text style={styles.text}>{open ? 'Close' : 'Open'}</Text>
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, backgroundColor: '#000', overflow: 'hidden' },
  bar: { height: 8 },
  light: { backgroundColor: '#fff' },
  layer: { alignItems: 'center', justifyContent: 'center', pointerEvents: 'none' },
  dialog: { width: 240, height: 160, borderRadius: 24, overflow: 'hidden' },
  fading: { position: 'absolute', top: 20, left: 20, width: 120, height: 160 },
  picture: { backgroundColor: '#f00' },
  button: { position: 'absolute', bottom: 20, alignSelf: 'center', backgroundColor: '#234', padding: 12 },
  text: { color: '#fff', fontWeight: '700' },
});
