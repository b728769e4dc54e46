import { View } from 'react-native';
import { clamp } from '#/core/values/numbers';
import { type SkipSegments, segmentMarkKind } from '#/playback/segments/skipSegments';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

const SPAN_COLORS = {
  intro: { ahead: 'segIntro', played: 'segIntroPlayed' },
  recap: { ahead: 'segRecap', played: 'segRecapPlayed' },
  credits: { ahead: 'segCredits', played: 'segCreditsPlayed' },
} as const;

interface MarksProps {
  segments: SkipSegments;
  duration: number;
  trackWidth: number;
}

const placeOf = (time: number, { duration, trackWidth }: MarksProps) =>
  duration > 0 ? clamp(time / duration, 0, 1) * trackWidth : 0;

/** Intros, recaps and credits on the seek track. */
export function SegmentSpans({ tone, ...marks }: MarksProps & { tone: 'ahead' | 'played' }) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  return marks.segments.map(({ type, startTime, endTime }) => {
    const kind = segmentMarkKind(type);
    const left = placeOf(startTime, marks);
    const width = placeOf(endTime, marks) - left;
    if (kind === 'post-credits' || width <= 0) return null;
    const backgroundColor = colors[SPAN_COLORS[kind][tone]];
    return <View key={`${type}:${startTime}`} style={[styles.mark, { left, width, backgroundColor }]} />;
  });
}

/** Marks the start of post-credits scenes. */
export function PostCreditsMarks(marks: MarksProps) {
  const styles = useThemedStyles(themedStyles);
  if (marks.duration <= 0) return null;
  return marks.segments
    .filter(({ type }) => type === 'post-credits')
    .map(({ startTime }) => (
      <View key={startTime} style={[styles.mark, styles.notch, { left: placeOf(startTime, marks) - 2 }]}>
        <View style={styles.core} />
      </View>
    ));
}

const themedStyles = themed((colors) => ({
  mark: { position: 'absolute', top: 0, bottom: 0 },
  notch: { width: 5, alignItems: 'center', backgroundColor: colors.segEdge },
  core: { flex: 1, width: 3, backgroundColor: colors.segPostCredits },
}));
