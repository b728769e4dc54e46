import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useReducedMotion } from '#/platform/device/motion';
import { EnteringView } from '#/platform/views/MovingView';
import { useLoadingFade } from './loadingFade';
import { SKELETON_COLOR } from './skeletons';

interface LoadingHeroBaseProps {
  height: number;
  /** The screen's background, into which the lower edge fades. */
  background: string;
  children?: ReactNode;
}

/** Placeholder for the large artwork at the top of a screen. */
export function LoadingHeroBase({ height, background, children }: LoadingHeroBaseProps) {
  const fade = useLoadingFade(useReducedMotion());
  const veil = `linear-gradient(to bottom, transparent 0%, rgba(0,0,0,0.3) 48%, ${background} 96%, ${background} 100%)`;
  return (
    <EnteringView entrance={fade} style={[styles.hero, { height }]}>
      <View style={[StyleSheet.absoluteFill, styles.veil, { backgroundImage: veil }]} />
      {children}
    </EnteringView>
  );
}

const styles = StyleSheet.create({
  hero: { backgroundColor: SKELETON_COLOR },
  veil: { pointerEvents: 'none' },
});
