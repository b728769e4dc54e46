import { useRef, useState } from 'react';
import { type HostInstance, StyleSheet, View } from 'react-native';
import Animated, { Extrapolation, interpolate, type SharedValue, useAnimatedStyle } from 'react-native-reanimated';
import { useTheme } from '#/ui/theme/useThemedStyles';
import { WinterSnow } from './WinterSnow';

/** How far a list scrolls until its edge is fully there. */
const EDGE_RAMP_DP = 40;

interface SnowListEdgeProps {
  scrollY?: SharedValue<number>;
  height?: number;
}

/** Fades out what scrolls under the top of a list, with the screen's own snow going on in front of it. */
export function SnowListEdge({ scrollY, height = 28 }: SnowListEdgeProps) {
  const { background } = useTheme().colors;
  const strip = useRef<HostInstance>(null);
  const [originY, setOriginY] = useState<number>();
  const style = useAnimatedStyle(() => ({
    opacity: scrollY ? interpolate(scrollY.get(), [0, EDGE_RAMP_DP], [0, 1], Extrapolation.CLAMP) : 1,
  }));

  const measure = () => {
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
