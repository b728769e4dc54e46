import { type ComponentRef, type ReactNode, useEffect, useRef } from 'react';
import { StyleSheet, type View } from 'react-native';
import { GestureDetector, usePanGesture } from 'react-native-gesture-handler';
import Animated, { Easing, useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated';
import { scheduleOnRN } from 'react-native-worklets';
import { ignoreClickOfRelease } from '#/platform/input/pointer';
import { preventOverscroll } from '#/platform/input/preventOverscroll';
import { easingOf } from '#/ui/motion/easingOf';
import { motion } from '#/ui/theme/motion';

const CLOSE_DISTANCE = 96;
const CLOSE_VELOCITY = 800;
/** Longest drag whose release still counts as a click, since a mouse may move while clicking. */
const SLIP = 24;
const CLOSING = easingOf(motion.emphasizedAccelerate);
const backDuration = motion.overlayDurations.out;

/** Sheet content that can be dragged down. Calls `onClose` after a long drag or a fast flick. */
export function DragToClose({ onClose, children }: { onClose: () => void; children: ReactNode }) {
  const content = useRef<ComponentRef<typeof View>>(null);
  useEffect(() => preventOverscroll(content.current), []);
  const dragY = useSharedValue(0);
  const fingerY = useSharedValue(0);
  const follows = useAnimatedStyle(() => ({ transform: [{ translateY: dragY.get() }] }));

  const pan = usePanGesture({
    activeOffsetY: [-12, 12],
    failOffsetX: [-16, 16],
    onBegin: (event) => {
      'worklet';
      // The drag starts at the touch, so that it includes the distance before the gesture activates.
      fingerY.set(event.absoluteY);
    },
    onUpdate: (event) => {
      'worklet';
      dragY.set(Math.max(0, dragY.get() + event.absoluteY - fingerY.get()));
      fingerY.set(event.absoluteY);
    },
    onDeactivate: (event) => {
      'worklet';
      const closes = !event.canceled && (dragY.get() > CLOSE_DISTANCE || event.velocityY > CLOSE_VELOCITY);
      if (dragY.get() > SLIP) scheduleOnRN(ignoreClickOfRelease);
      if (closes) scheduleOnRN(onClose);
      const easing = closes ? CLOSING : Easing.out(Easing.cubic);
      dragY.set(withTiming(0, { duration: backDuration, easing }));
    },
  });

  return (
    <GestureDetector gesture={pan}>
      <Animated.View ref={content} style={[styles.content, follows]}>
        {children}
      </Animated.View>
    </GestureDetector>
  );
}

const styles = StyleSheet.create({
  content: { flexShrink: 1 },
});
