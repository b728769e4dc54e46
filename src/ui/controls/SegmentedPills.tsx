import { type ComponentRef, useEffect, useEffectEvent, useRef, useState } from 'react';
import { type KeyDownEvent, Pressable, ScrollView, type StyleProp, Text, View, type ViewStyle } from 'react-native';
import { isRightToLeft } from '#/platform/device/locales';
import { useReducedMotion } from '#/platform/device/motion';
import { haptic } from '#/platform/input/haptics';
import { transition } from '#/platform/views/transitions';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { centeredScrollX, pillOffset, pillsLayout } from './pillsLayout';

export interface PillOption {
  value: string;
  label: string;
}

export interface SegmentedPillsProps {
  options: readonly PillOption[];
  value: string;
  /** Called when the user chooses a pill. The caller must then update `value`. */
  onChange: (value: string) => void;
  style?: StyleProp<ViewStyle>;
  dense?: boolean;
  /**
   * Whether to call `onChange` at once for this value. By default it is called after the indicator's animation, so that
   * an expensive pane doesn't render during it.
   */
  commitOnPress?: (value: string) => boolean;
  /** Lets the pills scroll sideways when a label does not fit its share of the width. */
  scrollWhenCrowded?: boolean;
  'aria-label'?: string;
}

const SLIDE_MS = motion.overlayDurations.indicator;
const WIDEST_PILL = 260;

/** A choice among a few, with an indicator that slides under the chosen one. */
export function SegmentedPills({
  options,
  value,
  onChange,
  style,
  dense = false,
  commitOnPress,
  scrollWhenCrowded = false,
  'aria-label': label,
}: SegmentedPillsProps) {
  const styles = useThemedStyles(themedStyles);
  const { isWide } = useResponsiveLayout();
  const still = useReducedMotion();
  const direction = isRightToLeft() ? -1 : 1;
  const [trackWidth, setTrackWidth] = useState(0);
  const [labelWidths, setLabelWidths] = useState<Record<string, number>>({});

  /** The last press, shown as chosen until the owner sets `value` to it. */
  const [pressed, setPressed] = useState<{ value: string; reported: boolean } | null>(null);
  if (pressed?.reported && pressed.value === value) setPressed(null);
  const shown = pressed?.value ?? value;
  const shownIndex = options.findIndex((option) => option.value === shown);

  const { widths, key } = pillsLayout(
    trackWidth,
    options.map((option) => labelWidths[option.label] ?? 0),
    scrollWhenCrowded,
  );

  const report = useEffectEvent(() => {
    if (!pressed || pressed.reported) return;
    setPressed({ ...pressed, reported: true });
    onChange(pressed.value);
  });
  useEffect(() => {
    if (!pressed || pressed.reported) return;
    const arrival = setTimeout(report, still ? 0 : SLIDE_MS);
    return () => clearTimeout(arrival);
  }, [pressed, still]);
  // A new layout interrupts the indicator's animation, so `onChange` is called at once instead of at its end.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new `key` is the trigger
  useEffect(() => report(), [key]);

  const press = (option: PillOption) => {
    if (option.value === shown) return;
    haptic('selection');
    const atOnce = commitOnPress?.(option.value) ?? false;
    setPressed({ value: option.value, reported: atOnce });
    if (atOnce) onChange(option.value);
  };

  // Arrow keys choose the next pill at once instead of only moving focus.
  const pillViews = useRef(new Map<string, ComponentRef<typeof View>>());
  const steer = (event: KeyDownEvent) => {
    const steps: Record<string, number> = { ArrowRight: direction, ArrowLeft: -direction, ArrowDown: 1, ArrowUp: -1 };
    const step = steps[event.nativeEvent.key];
    if (!step) return;
    event.preventDefault();
    event.stopPropagation();
    const next = options.at((shownIndex + step) % options.length);
    if (!next) return;
    press(next);
    pillViews.current.get(next.value)?.focus();
  };

  const scroller = useRef<ComponentRef<typeof ScrollView>>(null);
  const scrolledKey = useRef('');
  const showChosen = (animated: boolean) => {
    if (widths && shownIndex >= 0) {
      scroller.current?.scrollTo({ x: direction * centeredScrollX(widths, shownIndex, trackWidth), animated });
    }
  };
  const follow = useEffectEvent(() => {
    showChosen(!still && scrolledKey.current === key);
    scrolledKey.current = key;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: both dependencies are triggers
  useEffect(() => follow(), [key, shownIndex]);

  const place: ViewStyle = widths
    ? { width: widths[shownIndex], transform: [{ translateX: direction * pillOffset(widths, shownIndex) }] }
    : { width: `${100 / options.length}%`, transform: [{ translateX: `${direction * 100 * shownIndex}%` }] };

  const pills = (
    <>
      {shownIndex >= 0 && (
        <View style={styles.rail}>
          {/* Remounted for a new layout, so that the indicator jumps to its place instead of sliding. */}
          <View key={widths ? key : options.length} style={[styles.indicator, place, !still && sliding]} />
        </View>
      )}
      {options.map((option, index) => {
        const isChosen = index === shownIndex;
        return (
          <Pressable
            key={option.value}
            ref={(view) => {
              if (view) pillViews.current.set(option.value, view);
              return () => void pillViews.current.delete(option.value);
            }}
            role="radio"
            aria-checked={isChosen}
            aria-label={option.label}
            hitSlop={{ top: 6, bottom: 6 }}
            onPress={() => press(option)}
            style={[
              styles.segment,
              dense && styles.denseSegment,
              widths ? [styles.scrollingSegment, { width: widths[index] }] : styles.sharingSegment,
            ]}
          >
            <Text
              numberOfLines={widths ? 1 : undefined}
              style={[styles.label, dense && styles.denseLabel, isChosen && styles.chosenLabel, !still && recolouring]}
            >
              {option.label}
            </Text>
          </Pressable>
        );
      })}
    </>
  );

  return (
    <View
      role="radiogroup"
      aria-label={label}
      onKeyDown={steer}
      onLayout={(event) => setTrackWidth(event.nativeEvent.layout.width)}
      style={[
        styles.track,
        isWide && [styles.shortTrack, { maxWidth: WIDEST_PILL * options.length }],
        style,
        widths && styles.scrollingTrack,
      ]}
    >
      {scrollWhenCrowded && (
        <View aria-hidden style={styles.measure}>
          <View style={styles.measureRow}>
            {options.map((option) => (
              <Text
                key={option.value}
                numberOfLines={1}
                onLayout={(event) => {
                  const { width } = event.nativeEvent.layout;
                  setLabelWidths((last) => (last[option.label] === width ? last : { ...last, [option.label]: width }));
                }}
                style={[styles.label, dense && styles.denseLabel]}
              >
                {option.label}
              </Text>
            ))}
          </View>
        </View>
      )}
      {widths ? (
        <ScrollView
          ref={scroller}
          horizontal
          showsHorizontalScrollIndicator={false}
          contentContainerStyle={styles.scrollRow}
          onLayout={() => showChosen(false)}
        >
          {pills}
        </ScrollView>
      ) : (
        pills
      )}
    </View>
  );
}

const sliding = transition(SLIDE_MS, { transform: motion.standardEase, width: motion.standardEase });
const recolouring = transition(SLIDE_MS, { color: motion.standardEase });

const themedStyles = themed((colors) => ({
  track: { flexDirection: 'row', padding: 4, borderRadius: radius.full, backgroundColor: colors.buttonSlate },
  shortTrack: { width: '100%', alignSelf: 'flex-start' },
  scrollingTrack: { padding: 0, overflow: 'hidden' },
  scrollRow: { padding: 4 },
  // Inset by `padding`, like the pills' container, because tablets scale padding but not positions.
  rail: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0, padding: 4, pointerEvents: 'none' },
  indicator: { height: '100%', borderRadius: radius.full, backgroundColor: colors.primary },
  segment: {
    minHeight: 44,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: 8,
    paddingVertical: 7,
    borderRadius: radius.full,
  },
  denseSegment: { minHeight: 36, paddingVertical: 4 },
  sharingSegment: { flex: 1, minWidth: 0 },
  scrollingSegment: { paddingHorizontal: 0 },
  label: { color: 'rgba(255,255,255,0.58)', fontSize: 13, fontWeight: '700', textAlign: 'center' },
  denseLabel: { includeFontPadding: false, textAlignVertical: 'center' },
  chosenLabel: { color: colors.textDark },
  measure: { position: 'absolute', top: 0, left: 0, width: 0, height: 0, overflow: 'hidden', opacity: 0 },
  measureRow: { flexDirection: 'row', width: 9999, pointerEvents: 'none' },
}));
