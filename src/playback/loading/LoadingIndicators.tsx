import type { ReactNode } from 'react';
import { Text, View } from 'react-native';
import { Circle, Svg } from 'react-native-svg';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { animation } from '#/platform/views/animations';
import { SPINNING } from '#/ui/motion/fadeAndSpin';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { type LoadingProgress, type ResolvedLoadingProgress, resolveLoadingProgress } from './loadingProgress';

const TRACK_WIDTH = 160;
const SLIDER_WIDTH = 60.8;
const TURNING_SHARE = 0.25;

interface IndicatorProps {
  label?: string | null;
  progress?: LoadingProgress | null;
}

export function LoadingBar({ label, progress }: IndicatorProps) {
  const styles = useThemedStyles(themedStyles);
  const still = useReducedMotion();
  const resolved = resolveLoadingProgress(progress);
  return (
    <Indicator label={label} resolved={resolved}>
      <View style={styles.track}>
        {resolved ? (
          <View style={[styles.fill, { width: TRACK_WIDTH * resolved.fraction }]} />
        ) : (
          <View style={[styles.fill, styles.slider, still ? styles.centred : sliding]} />
        )}
      </View>
    </Indicator>
  );
}

export function LoadingSpinner({
  label,
  progress,
  size = 36,
  strokeWidth = 3,
}: IndicatorProps & { size?: number; strokeWidth?: number }) {
  const colors = useThemeColors();
  const still = useReducedMotion();
  const resolved = resolveLoadingProgress(progress);
  const centre = size / 2;
  const ring = { cx: centre, cy: centre, r: (size - strokeWidth) / 2, strokeWidth, fill: 'none' };
  const circumference = 2 * Math.PI * ring.r;
  return (
    <Indicator label={label} resolved={resolved}>
      <View style={!resolved && !still && SPINNING}>
        <Svg width={size} height={size}>
          <Circle {...ring} stroke={colors.border} />
          <Circle
            {...ring}
            stroke={colors.primary}
            strokeLinecap="round"
            strokeDasharray={[circumference * (resolved?.fraction ?? TURNING_SHARE), circumference]}
            transform={`rotate(-90 ${centre} ${centre})`}
          />
        </Svg>
      </View>
    </Indicator>
  );
}

function Indicator({
  label,
  resolved,
  children,
}: Pick<IndicatorProps, 'label'> & { resolved: ResolvedLoadingProgress | null; children: ReactNode }) {
  const styles = useThemedStyles(themedStyles);
  const value = resolved
    ? {
        'aria-valuemin': 0,
        'aria-valuemax': resolved.total,
        'aria-valuenow': resolved.completed,
        'aria-valuetext': t('{completed} of {total} checked', {
          completed: String(resolved.completed),
          total: String(resolved.total),
        }),
      }
    : { 'aria-valuetext': t('In progress|loading') };
  return (
    <View role="progressbar" aria-label={label || t('Loading')} {...value} style={styles.indicator}>
      {children}
      {label ? <Text style={styles.label}>{label}</Text> : null}
      {resolved && <Text style={styles.count}>{`${resolved.completed} / ${resolved.total}`}</Text>}
    </View>
  );
}

const sliding = animation(
  { from: { transform: [{ translateX: -SLIDER_WIDTH }] }, to: { transform: [{ translateX: TRACK_WIDTH }] } },
  { duration: 900, curve: motion.linear, atEnd: 'repeat' },
);

const themedStyles = themed((colors) => ({
  indicator: { alignItems: 'center', gap: 10 },
  track: {
    width: TRACK_WIDTH,
    height: 4,
    borderRadius: radius.full,
    backgroundColor: 'rgba(255, 255, 255, 0.14)',
    overflow: 'hidden',
  },
  fill: { height: 4, borderRadius: radius.full, backgroundColor: colors.primary },
  slider: { width: SLIDER_WIDTH },
  centred: { transform: [{ translateX: (TRACK_WIDTH - SLIDER_WIDTH) / 2 }] },
  label: { color: colors.textSecondary, fontSize: 13, fontWeight: '600', textAlign: 'center' },
  count: { color: colors.textSecondary, fontSize: 12, fontVariant: ['tabular-nums'] },
}));
