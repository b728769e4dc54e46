import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useStore } from 'zustand';
import { useReducedMotion } from '#/platform/device/motion';
import { isFocusVisible } from '#/platform/input/focus';
import { transition } from '#/platform/views/transitions';
import { fadeIn } from '#/ui/motion/fadeAndSpin';
import { motion } from '#/ui/theme/motion';
import { BottomBar, type BottomBarProps } from './BottomBar';
import { CONTROLS_FADE_IN_MS, CONTROLS_FADE_OUT_MS, type ControlsStore } from './controlsStore';
import { balancedPlayerInset } from './playerClock';
import { TopBar, type TopBarProps } from './TopBar';

export function PlayerControls({ title, episodeLine, onClose, ...barProps }: TopBarProps & BottomBarProps) {
  const { playback, controls } = barProps;
  const insets = useSafeAreaInsets();
  const paddingHorizontal = balancedPlayerInset(insets.left, insets.right) + 12;
  return (
    <FadingLayer controls={controls}>
      <View style={[styles.passThrough, { paddingHorizontal, paddingTop: Math.max(insets.top, 8) + 4 }]}>
        <TopBar playback={playback} title={title} episodeLine={episodeLine} onClose={onClose} />
      </View>
      <View
        onLayout={(event) => controls.getState().setBottomBarHeight(event.nativeEvent.layout.height)}
        // Touching the controls restarts their hide timer.
        onTouchStart={() => controls.getState().showControls()}
        style={[styles.passThrough, { paddingHorizontal, paddingBottom: insets.bottom + 12 }]}
      >
        <BottomBar {...barProps} />
      </View>
    </FadingLayer>
  );
}

/** Darkens the video behind the controls. A separate layer behind the subtitles, which it must not darken. */
export function ControlsScrim({ controls }: { controls: ControlsStore }) {
  return (
    <FadingLayer controls={controls}>
      <View style={[styles.scrim, styles.topScrim]} />
      <View style={[styles.scrim, styles.bottomScrim]} />
    </FadingLayer>
  );
}

/** Fades with the controls. Renders nothing while they are hidden, so that playback causes no re-renders. */
function FadingLayer({ controls, children }: { controls: ControlsStore; children: ReactNode }) {
  const visibility = useStore(controls, (state) => state.visibility);
  const still = useReducedMotion();
  const isDrawn = visibility !== 'hidden';
  if (!isDrawn) return null;
  const isShown = visibility === 'shown';
  const fading = transition(isShown ? CONTROLS_FADE_IN_MS : CONTROLS_FADE_OUT_MS, { opacity: motion.ease });
  return (
    <View
      onFocus={({ target }) => controls.getState().setFocused(isFocusVisible(target))}
      onBlur={() => controls.getState().setFocused(false)}
      style={[styles.layer, { opacity: isShown ? 1 : 0 }, !still && [appearing, fading]]}
    >
      {children}
    </View>
  );
}

const appearing = fadeIn(CONTROLS_FADE_IN_MS);

const shadeTowards = (edge: string) =>
  `linear-gradient(to ${edge}, rgba(0,0,0,0) 0%, rgba(0,0,0,0.12) 25%, rgba(0,0,0,0.5) 60%, rgba(0,0,0,0.82) 100%)`;

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, justifyContent: 'space-between', pointerEvents: 'box-none' },
  passThrough: { pointerEvents: 'box-none' },
  scrim: { position: 'absolute', right: 0, left: 0, pointerEvents: 'none' },
  topScrim: { top: 0, height: 180, backgroundImage: shadeTowards('top') },
  bottomScrim: { bottom: 0, height: 220, backgroundImage: shadeTowards('bottom') },
});
