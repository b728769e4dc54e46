import { type GestureResponderEvent, Pressable, StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useStore } from 'zustand';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { DOUBLE_TAP_MS } from '#/platform/input/presses';
import { elementOf } from '#/platform/views/elementOf';
import { transition } from '#/platform/views/transitions';
import { NO_HOVER_EFFECT } from '#/platform/views/viewStyles';
import { FastForward, RotateCcw, RotateCw } from '#/ui/icons/icons';
import { fadeIn } from '#/ui/motion/fadeAndSpin';
import { motion } from '#/ui/theme/motion';
import { NoticePill } from '../notices/NoticePill';
import type { ControlsStore } from './controlsStore';
import type { Gestures } from './gestures';
import { HOLD_SPEED_DELAY_MS, HOLD_SPEED_RATE } from './holdSpeed';
import { formatSkip, SKIP_FEEDBACK_FADE_IN_MS, SKIP_FEEDBACK_FADE_OUT_MS } from './skipFeedback';

/**
 * Briefly raises the tapped spot of this surface's child above the controls, so that the second tap of a double tap
 * doesn't press a control that has just appeared. The surface itself still takes taps beside the spot.
 */
function keepSecondTap({ currentTarget, nativeEvent: { pageX, pageY } }: GestureResponderEvent): void {
  const place = `circle(80px at ${pageX}px ${pageY}px)`;
  elementOf(currentTarget).firstElementChild?.animate({ zIndex: [1, 1], clipPath: [place, place] }, DOUBLE_TAP_MS);
}

/** Handles touches on the video outside the controls, and shows their effect. */
export function TapSurface({ gestures, controls }: { gestures: Gestures; controls: ControlsStore }) {
  const { width } = useWindowDimensions();
  const insets = useSafeAreaInsets();
  const boosting = useStore(gestures.hold, (hold) => hold.phase === 'boosting');
  return (
    <>
      <Pressable
        {...NO_HOVER_EFFECT}
        // Not in the tab order, since Tab shows the controls anyway. Screen readers need this button to show them.
        tabIndex={-1}
        role="button"
        aria-label={t('Show or hide the controls')}
        delayLongPress={HOLD_SPEED_DELAY_MS}
        onPress={(event) => {
          gestures.tap(event.nativeEvent.pageX, width, event.timeStamp);
          keepSecondTap(event);
        }}
        onLongPress={(event) => gestures.longPress(event.nativeEvent.pageX, width, event.timeStamp)}
        onPressOut={gestures.release}
        style={styles.surface}
      >
        <View style={StyleSheet.absoluteFill} />
      </Pressable>
      {boosting && (
        <NoticePill
          text={t('{HOLD_SPEED_RATE}x', { HOLD_SPEED_RATE: String(HOLD_SPEED_RATE) })}
          label={t('Playing at 2 times speed')}
          place={{ top: Math.max(insets.top, 12) + 8 }}
        >
          <FastForward size={15} color="#fff" fill="#fff" />
        </NoticePill>
      )}
      <JumpBubble controls={controls} />
    </>
  );
}

function JumpBubble({ controls }: { controls: ControlsStore }) {
  const feedback = useStore(controls, (state) => state.feedback);
  const still = useReducedMotion();
  if (!feedback) return null;
  const { jump, leaving } = feedback;
  const Icon = jump.side === 'left' ? RotateCcw : RotateCw;
  return (
    <View
      key={jump.id}
      role="status"
      style={[styles.bubble, styles[jump.side], { opacity: leaving ? 0 : 1 }, !still && fading]}
    >
      <Icon size={28} color="#fff" />
      <Text style={styles.seconds}>{formatSkip(jump.seconds)}</Text>
    </View>
  );
}

const fading = [
  fadeIn(SKIP_FEEDBACK_FADE_IN_MS, motion.easeOut),
  transition(SKIP_FEEDBACK_FADE_OUT_MS, { opacity: motion.easeIn }),
];

const styles = StyleSheet.create({
  // Without a `zIndex` of its own, so that its child can rise above the controls.
  surface: { ...StyleSheet.absoluteFill, zIndex: 'auto' as unknown as number, cursor: 'auto' },
  bubble: {
    position: 'absolute',
    top: '40%',
    width: 84,
    height: 84,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 2,
    borderRadius: 42,
    backgroundColor: 'rgba(0, 0, 0, 0.45)',
    pointerEvents: 'none',
  },
  left: { left: '10%' },
  right: { right: '10%' },
  seconds: { color: '#fff', fontSize: 15, fontWeight: '700' },
});
