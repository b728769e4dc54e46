/*
 * Lays a brand screen over everything beside it and, once `ready` turns true, lets `LeavingView`
 * play the exit and call `onFinish`. The parent owns both ends: it says when to leave, and it has
 * to unmount the cover afterwards.
 */
import { StyleSheet } from 'react-native';
import { useReducedMotion } from '#/platform/device/motion';
import { LeavingView } from '#/platform/views/MovingView';
import { BrandLoadingScreen } from '#/ui/brand/BrandLoadingScreen';
import { motion } from '#/ui/theme/motion';

interface AnimatedSplashProps {
  ready: boolean;
  onFinish: () => void;
}

/** Covers the app from the first frame until its first screen is ready. */
export function AnimatedSplash({ ready, onFinish }: AnimatedSplashProps) {
  // With reduced motion the exit takes 0 ms, but still goes through `LeavingView`.
  const duration = useReducedMotion() ? 0 : motion.durations.base;
  return (
    <LeavingView
      leaving={ready}
      duration={duration}
      easing="cubic-bezier(0.33, 1, 0.68, 1)"
      onLeft={onFinish}
      style={styles.cover}
    >
      <BrandLoadingScreen />
    </LeavingView>
  );
}

const styles = StyleSheet.create({ cover: { ...StyleSheet.absoluteFill, zIndex: 999 } });
