import { type DimensionValue, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { EnteringView } from '#/platform/views/MovingView';
import { SweepingView } from '#/platform/views/SweepingView';
import { type PosterShape, shapeAspectRatio } from '#/ui/layout/cardShape';
import { mix, withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useLoadingFade } from './loadingFade';

export const SKELETON_COLOR = 'rgba(255,255,255,0.05)';
const SWEEP_MS = 1600;

/** Gradient stops: position in percent, and share of the light's opacity. */
const LIGHT = [
  [0, 0],
  [15, 0.08],
  [30, 0.45],
  [50, 1],
  [70, 0.45],
  [85, 0.08],
  [100, 0],
] as const;

/** A soft light, half white and half the theme's colour. */
function sweepLight(primary: string): string {
  const tint = mix(primary, '#ffffff', 0.5);
  const stops = LIGHT.map(([at, weight]) => `${withAlpha(tint, Number((weight * 0.09).toFixed(4)))} ${at}%`);
  return `linear-gradient(to right, ${stops.join(', ')})`;
}

interface NimboSkeletonProps {
  width?: DimensionValue;
  height?: DimensionValue;
  borderRadius?: number;
  style?: StyleProp<ViewStyle>;
}

/** Placeholder for loading content. All skeletons share one sweep of light. */
export function NimboSkeleton({ width, height, borderRadius = 12, style }: NimboSkeletonProps) {
  const themedSheet = useThemedStyles(themedStyles);
  const still = useReducedMotion();
  const fade = useLoadingFade(still);
  return (
    <EnteringView entrance={fade} style={[styles.block, { width, height, borderRadius }, style]}>
      {!still && <SweepingView duration={SWEEP_MS} style={[StyleSheet.absoluteFill, themedSheet.light]} />}
    </EnteringView>
  );
}

interface PosterGridSkeletonProps {
  columns: number;
  rows?: number;
  gap?: number;
  style?: StyleProp<ViewStyle>;
  shape?: PosterShape;
  /** Without it the cells share the row equally. */
  itemWidth?: number;
}

/** Placeholder for a grid of cards with a title and a year below each. */
export function PosterGridSkeleton({
  columns,
  rows = 3,
  gap = 8,
  style,
  shape = 'poster',
  itemWidth,
}: PosterGridSkeletonProps) {
  const cell = itemWidth === undefined ? styles.sharingCell : { width: itemWidth };
  return (
    <View role="progressbar" aria-label={t('Loading')} style={style}>
      {indexes(rows).map((row) => (
        <View key={row} style={[styles.row, { columnGap: gap }]}>
          {indexes(columns).map((column) => (
            <View key={column} style={cell}>
              <NimboSkeleton width="100%" borderRadius={radius.lg} style={{ aspectRatio: shapeAspectRatio(shape) }} />
              <NimboSkeleton width="70%" height={14} borderRadius={radius.xs} style={styles.caption} />
              <NimboSkeleton width="40%" height={12} borderRadius={radius.xs} style={styles.year} />
            </View>
          ))}
        </View>
      ))}
    </View>
  );
}

const indexes = (count: number) => Array.from({ length: count }, (_, index) => index);

const styles = StyleSheet.create({
  block: { overflow: 'hidden', backgroundColor: SKELETON_COLOR },
  row: { flexDirection: 'row', marginBottom: 16 },
  sharingCell: { flex: 1, minWidth: 0 },
  caption: { marginTop: 6 },
  year: { marginTop: 2 },
});

const themedStyles = themed((colors) => ({
  light: { backgroundImage: sweepLight(colors.primary), pointerEvents: 'none' },
}));
