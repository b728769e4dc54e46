import { useRef, useState } from 'react';
import { Text, View } from 'react-native';
import { GestureDetector, useCompetingGestures, usePanGesture, useTapGesture } from 'react-native-gesture-handler';
import { snapSubtitleValue, type ValueRange } from '#/core/settings/values/subtitleStyle';
import { clamp } from '#/core/values/numbers';
import { claimSwipes } from '#/platform/input/swipes';
import { sliderKeyHandler } from '#/ui/controls/sliderKeyHandler';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface SubtitleSliderProps {
  label: string;
  /** A controlled value, which the parent must update in `onChange`. */
  value: number;
  range: ValueRange;
  format: (value: number) => string;
  /** Called for each new value of a drag, which ends with `onCommit` or `onCancel`. */
  onChange: (value: number) => void;
  onCommit: (value: number) => void;
  onCancel: () => void;
  dense?: boolean;
}

const THUMB = 22;
const DRAG_DISTANCE = 6;

/** A tap jumps to a value, and a horizontal drag follows the finger. A vertical drag scrolls the list around it. */
export function SubtitleSlider({
  label,
  value,
  range,
  format,
  onChange,
  onCommit,
  onCancel,
  dense,
}: SubtitleSliderProps) {
  const styles = useThemedStyles(themedStyles);
  const [width, setWidth] = useState(0);
  const dragged = useRef<number | null>(null);
  const start = useRef({ x: 0, y: 0 });
  const { min, max, step } = range;
  const travel = Math.max(1, width - THUMB);
  const valueAt = (x: number) => snapSubtitleValue(min + clamp((x - THUMB / 2) / travel, 0, 1) * (max - min), range);
  const thumbLeft = ((clamp(value, min, max) - min) / (max - min)) * travel;

  const follow = ({ x, y }: { x: number; y: number }) => {
    // Begins once the finger has moved further sideways than up or down. In a slanted drag, that may be late, or in the
    // first, long step. `failOffsetY` would reject both.
    if (dragged.current === null && Math.abs(x - start.current.x) <= Math.abs(y - start.current.y)) return;
    const next = valueAt(x);
    if (next !== dragged.current) onChange(next);
    dragged.current = next;
  };
  const drag = usePanGesture({
    runOnJS: true,
    activeOffsetX: [-DRAG_DISTANCE, DRAG_DISTANCE],
    onBegin: ({ x, y }) => {
      start.current = { x, y };
    },
    onActivate: follow,
    onUpdate: follow,
    onDeactivate: ({ canceled }) => {
      if (canceled || dragged.current === null) onCancel();
      else onCommit(dragged.current);
      dragged.current = null;
    },
  });
  const tap = useTapGesture({
    runOnJS: true,
    maxDistance: DRAG_DISTANCE,
    maxDuration: 5000,
    onActivate: ({ x }) => onCommit(valueAt(x)),
  });
  const gestures = useCompetingGestures(drag, tap);

  const choose = (next: number) => onCommit(snapSubtitleValue(next, range));

  return (
    <View>
      <View aria-hidden style={styles.header}>
        <Text style={[styles.label, dense && styles.dense]}>{label}</Text>
        <Text style={[styles.label, dense && styles.dense, styles.value]}>{format(value)}</Text>
      </View>
      <GestureDetector gesture={gestures} touchAction="pan-y">
        <View
          ref={claimSwipes}
          role="slider"
          tabIndex={0}
          aria-label={label}
          aria-valuemin={min}
          aria-valuemax={max}
          aria-valuenow={value}
          aria-valuetext={format(value)}
          accessibilityActions={[{ name: 'increment' }, { name: 'decrement' }]}
          onAccessibilityAction={({ nativeEvent }) =>
            choose(value + (nativeEvent.actionName === 'increment' ? step : -step))
          }
          onKeyDown={sliderKeyHandler(value, range, choose)}
          onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
          style={styles.track}
        >
          <View style={styles.rail}>
            <View style={[styles.filled, { width: thumbLeft }]} />
          </View>
          <View style={[styles.thumb, { left: thumbLeft }]} />
        </View>
      </GestureDetector>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  header: { flexDirection: 'row', justifyContent: 'space-between', gap: 12 },
  label: { flexShrink: 1, color: colors.text, fontSize: 15, fontWeight: '600' },
  dense: { fontSize: 13 },
  value: { flexShrink: 0, color: colors.primary, fontVariant: ['tabular-nums'] },
  track: {
    height: 36,
    justifyContent: 'center',
    borderRadius: radius.md,
    direction: 'ltr',
    cursor: 'pointer',
    // Keeps the focus outline off the label above.
    outlineOffset: -4,
  },
  rail: { height: 4, marginHorizontal: THUMB / 2, borderRadius: 2, backgroundColor: 'rgba(255, 255, 255, 0.14)' },
  filled: { height: 4, borderRadius: 2, backgroundColor: colors.primary },
  thumb: { position: 'absolute', width: THUMB, height: THUMB, borderRadius: radius.full, backgroundColor: '#ffffff' },
}));
