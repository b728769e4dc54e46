import { useEffect, useState } from 'react';
import { type NativeScrollEvent, type NativeSyntheticEvent, StyleSheet, useWindowDimensions, View } from 'react-native';
import Animated, { type SharedValue, useAnimatedStyle, useSharedValue } from 'react-native-reanimated';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useReducedMotion } from '#/platform/device/motion';
import { PictureColumns } from '#/platform/pictures/PictureColumns';
import { KinzoFadeEraser } from '#/platform/views/KinzoFadeEraser';
import { fadeIn } from '#/ui/motion/fadeAndSpin';
import { loopDelay, SNOW_MOTIONS, snowTime, useSnowRestartKey } from './snowClocks';
import { snowColumns, snowMargin } from './snowLayout';
import { useScreenFocused } from './useScreenFocused';
import { loopPhase, snowOn } from './winterLogic';
import { useWinter } from './winterSeason';

interface WinterSnowProps {
  /** Share of the window's height that the snow covers, from the top. */
  heightFraction?: number;
  /** From `useSnowScroll`: the snow moves with the content. */
  scrollY?: SharedValue<number>;
  /** Covers the parent, regardless of `heightFraction`. */
  fill?: boolean;
  /** Distance of the layer's top from the window's top, which lines its snow up with other layers. */
  originY?: number;
  /** Draws only a strip of this height, for the edge of a list. */
  edgeHeight?: number;
}

/** Makes snow scroll with a list: spread `scrollProps` on the list, pass `scrollY` to `WinterSnow`. */
export function useSnowScroll() {
  const scrollY = useSharedValue(0);
  const onScroll = (event: NativeSyntheticEvent<NativeScrollEvent>) => scrollY.set(event.nativeEvent.contentOffset.y);
  return { scrollY, scrollProps: { onScroll, scrollEventThrottle: 16 } };
}

/** A layer of snow, drawn over earlier siblings and under later ones. Stops while its screen isn't shown. */
export function WinterSnow(props: WinterSnowProps) {
  const { render } = useWinter();
  const seasonSnow = useSettings((state) => state.settings.seasonSnow);
  const reducedMotion = useReducedMotion();
  const focused = useScreenFocused();
  const [wasFocused, setWasFocused] = useState(focused);
  if (focused && !wasFocused) setWasFocused(true);

  if (!wasFocused || !snowOn(render, seasonSnow, reducedMotion)) return null;
  return <SnowLayers {...props} paused={!focused} />;
}

let mountedLayers = 0;
const appearing = fadeIn(1000);

function SnowLayers({
  heightFraction = 0.6,
  scrollY,
  fill = false,
  originY = 0,
  edgeHeight,
  paused,
}: WinterSnowProps & { paused: boolean }) {
  const window = useWindowDimensions();
  const run = useSnowRestartKey();
  // Fades in only if no other layer is snowing.
  const [fades] = useState(() => mountedLayers === 0);
  useEffect(() => {
    mountedLayers += 1;
    return () => {
      mountedLayers -= 1;
    };
  }, []);

  const isEdge = edgeHeight !== undefined;
  const covers = fill || isEdge;
  const height = edgeHeight ?? (fill ? window.height : Math.round(window.height * heightFraction));
  return (
    <View aria-hidden style={[styles.layer, covers ? styles.covering : { height }, fades && appearing]}>
      {!paused && (
        <SnowFall
          key={run}
          windowWidth={window.width}
          height={height}
          originY={originY}
          {...(scrollY && { scrollY })}
        />
      )}
      {isEdge && <KinzoFadeEraser solid={0} />}
      {!covers && heightFraction < 1 && <KinzoFadeEraser solid={0.6} />}
    </View>
  );
}

interface SnowFallProps {
  windowWidth: number;
  height: number;
  originY: number;
  scrollY?: SharedValue<number>;
}

function SnowFall({ windowWidth, height, originY, scrollY }: SnowFallProps) {
  const [start] = useState(snowTime);
  return SNOW_MOTIONS.map(({ depth, clock, period, fall, sway }) => {
    const margin = snowMargin(depth);
    const delay = (cycleMs: number) => loopDelay(start, clock.phase, cycleMs);
    return (
      <ScrolledSnow key={depth.id} period={period} scrollY={scrollY}>
        <View style={[styles.depth, { left: -margin, top: -period }, sway, delay(clock.swayCycleMs)]}>
          <View style={[fall, delay(clock.fallMs)]}>
            <PictureColumns
              columns={snowColumns(depth, windowWidth, originY)}
              width={windowWidth + 2 * margin}
              // Extra height: one period of the pattern for the falling motion, and another one for scrolling.
              height={height + (scrollY ? 2 : 1) * period}
            />
          </View>
        </View>
      </ScrolledSnow>
    );
  });
}

interface ScrolledSnowProps {
  period: number;
  scrollY: SharedValue<number> | undefined;
  children: React.ReactNode;
}

/** Moves the snow with the list. Wraps after one period, where the pattern repeats. */
function ScrolledSnow({ period, scrollY, children }: ScrolledSnowProps) {
  const style = useAnimatedStyle(() => ({
    transform: [{ translateY: scrollY ? -loopPhase(scrollY.get(), period) * period : 0 }],
  }));
  return scrollY ? <Animated.View style={style}>{children}</Animated.View> : <View>{children}</View>;
}

const styles = StyleSheet.create({
  layer: {
    position: 'absolute',
    top: 0,
    left: 0,
    right: 0,
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  covering: { bottom: 0 },
  depth: { position: 'absolute' },
});
