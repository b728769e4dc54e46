import { useState } from 'react';
import { StyleSheet, type ViewStyle } from 'react-native';

/** For the view around a picture: unseen until `onLoad` is first called, then it fades in and stays. */
export function useArtFade(): { style: ViewStyle; onLoad: () => void } {
  const [hasLoaded, setLoaded] = useState(false);
  return { style: hasLoaded ? styles.shown : styles.waiting, onLoad: () => setLoaded(true) };
}

const styles = StyleSheet.create({
  waiting: { opacity: 0 },
  shown: {
    opacity: 1,
    transitionProperty: 'opacity',
    transitionDuration: '260ms',
    // A quadratic ease-out.
    transitionTimingFunction: 'cubic-bezier(0.333, 0.667, 0.667, 1)',
  } as ViewStyle,
});
