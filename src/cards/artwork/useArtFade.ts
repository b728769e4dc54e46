import { useState } from 'react';
import { StyleSheet, type ViewStyle } from 'react-native';
import { transition } from '#/platform/views/transitions';
import { motion } from '#/ui/theme/motion';

/** Style for the view around an image: transparent until `onLoad` is called, then it fades in. */
export function useArtFade(): { style: ViewStyle; onLoad: () => void } {
  const [hasLoaded, setLoaded] = useState(false);
  return { style: hasLoaded ? styles.shown : styles.waiting, onLoad: () => setLoaded(true) };
}

const styles = StyleSheet.create({
  waiting: { opacity: 0 },
  shown: { opacity: 1, ...transition(260, { opacity: motion.quadraticEaseOut }) },
});
