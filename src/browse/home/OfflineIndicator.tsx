import { useEffect, useState } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { animation } from '#/platform/views/animations';
import { transition } from '#/platform/views/transitions';
import { CheckCircle, WifiOff } from '#/ui/icons/icons';
import { springCurve } from '#/ui/motion/springCurve';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { ConnectionBanner } from './useConnectionBanner';

const WIDTH = 258;
const SIZE = 34;
const READING_MS = 4000;
const COLLAPSE_MS = 380;

interface OfflineIndicatorProps {
  top: number;
  onPress: () => void;
  mode?: ConnectionBanner;
}

/** Shows that the connection is lost, then collapses to a small icon until the connection is back. */
export function OfflineIndicator({ top, onPress, mode = 'offline' }: OfflineIndicatorProps) {
  const styles = useThemedStyles(themedStyles);
  // Uses the mode at mount, so that reconnecting doesn't stop a collapse halfway.
  const [collapses] = useState(mode === 'offline');
  const [stage, setStage] = useState<'wide' | 'collapsing' | 'dot'>('wide');
  useEffect(() => {
    if (!collapses) return;
    const timers = [
      setTimeout(() => setStage('collapsing'), READING_MS),
      setTimeout(() => setStage('dot'), READING_MS + COLLAPSE_MS),
    ];
    return () => timers.forEach(clearTimeout);
  }, [collapses]);

  const isWide = stage === 'wide';
  const text = mode === 'back' ? t('Back online. Syncing your changes') : t('You’re offline. Tap for downloads');
  const StateIcon = mode === 'back' ? CheckCircle : WifiOff;
  const faded = (share: number, from = 0) =>
    transition(share * COLLAPSE_MS, { opacity: motion.ease }, from * COLLAPSE_MS);

  return (
    <View style={[styles.place, { top: top + 8, width: stage === 'dot' ? SIZE : WIDTH }, appearing]}>
      <Pressable role="button" aria-label={text} onPress={onPress} style={styles.pill}>
        <View style={[styles.plate, faded(0.6), !isWide && styles.gone]} />
        <View style={[styles.dot, faded(0.6, 0.4), isWide && styles.gone]} />
        <StateIcon size={16} color={mode === 'back' ? '#22C55E' : '#F59E0B'} />
        <Text numberOfLines={1} style={[styles.text, faded(0.35), !isWide && styles.gone]}>
          {text}
        </Text>
      </Pressable>
    </View>
  );
}

const spring = springCurve({ damping: 18, stiffness: 200, mass: 0.8 });

const appearing = animation(
  { from: { opacity: 0, transform: [{ scale: 0.9 }] }, to: { opacity: 1, transform: [{ scale: 1 }] } },
  { duration: spring.duration, curve: spring },
);

const themedStyles = themed((colors) => ({
  place: { position: 'absolute', start: 12, height: SIZE, zIndex: 10, overflow: 'hidden', borderRadius: radius.full },
  pill: { flexDirection: 'row', alignItems: 'center', gap: 9, width: WIDTH, height: SIZE, paddingHorizontal: 9 },
  plate: {
    ...StyleSheet.absoluteFill,
    zIndex: -1,
    borderRadius: radius.full,
    backgroundColor: colors.elevatedBackground,
  },
  dot: {
    position: 'absolute',
    zIndex: -1,
    top: 0,
    start: 0,
    width: SIZE,
    height: SIZE,
    borderRadius: radius.full,
    backgroundColor: colors.elevatedBackground,
  },
  gone: { opacity: 0 },
  text: { flex: 1, color: colors.text, fontSize: 12.5, fontWeight: '600' },
}));
