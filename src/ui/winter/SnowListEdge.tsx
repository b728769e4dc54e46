/*
 * Lays a strip over the top of a list, with a gradient from the screen's background to transparent
 * and a snow layer above it. The snow waits until the strip's position in the window has been
 * measured.
 */
import { useRef, useState } from 'react';
import { type HostInstance, StyleSheet, View } from 'react-native';
import Animated, { Extrapolation, interpolate, type SharedValue, useAnimatedStyle } from 'react-native-reanimated';
import { useTheme } from '#/ui/theme/useThemedStyles';
import { WinterSnow } from './WinterSnow';

/** Scroll distance at which the edge is fully opaque. */
const EDGE_RAMP_DP = 40;

interface SnowListEdgeProps {
  scrollY?: SharedValue<number>;
  height?: number;
}

/** Fades out content at the top edge of a list, and continues the screen's snowfall over it. */
export function SnowListEdge({ scrollY, height = 28 }: SnowListEdgeProps) {
  const { background } = useTheme().colors;
  const strip = useRef<HostInstance>(null);
  const [originY, setOriginY] = useState<number>();
  // With `scrollY`, a scroll of 10 gives an opacity of 0.25, and 40 or more gives 1. Clamping
  // keeps it at 0 when the list is pulled below its top. Without `scrollY` the strip is always
  // opaque.
  const style = useAnimatedStyle(() => ({
    opacity: scrollY ? interpolate(scrollY.get(), [0, EDGE_RAMP_DP], [0, 1], Extrapolation.CLAMP) : 1,
  }));

  const measure = () => {
    // Only the first measurement is kept, so later layouts don't move the snow pattern.
    if (originY === undefined) strip.current?.measureInWindow((_, y) => setOriginY(Math.round(y)));
  };

  return (
    <Animated.View style={[styles.strip, { height }, style]}>
      <View
        ref={strip}
        onLayout={measure}
        style={[
          StyleSheet.absoluteFill,
          { backgroundImage: `linear-gradient(to bottom, ${background} 0%, transparent 100%)` },
        ]}
      />
      {originY !== undefined && <WinterSnow originY={originY} edgeHeight={height} {...(scrollY && { scrollY })} />}
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  strip: { position: 'absolute', top: 0, left: 0, right: 0, overflow: 'hidden', pointerEvents: 'none' },
});
