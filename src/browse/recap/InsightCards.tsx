/*
 * Draws the summary, the split between devices and the favorite genres of a report. Texts come
 * ready from the format helpers, while this code chooses what to leave out and turns shares and
 * times into opacity, width and font size. The cards keep no state. The tints derive from the
 * theme's primary color, so they follow a theme change.
 */
import { Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import type { Icon } from '#/ui/icons/drawnIcon';
import { CalendarDays, CircleCheck, CircleQuestionMark, Flame, Globe, Monitor, Smartphone, Tv } from '#/ui/icons/icons';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { emphasize, InsightPanel, insightTextStyles } from './InsightPanel';
import { DEVICE_NAMES, deviceShares, finishedLine, formatDuration, trendSentence } from './insightsFormat';
import type { DeviceTime, GenreTime, InsightsReport } from './insightsReport';

/**
 * The icon prop is renamed because JSX treats only capitalized names as components.
 */
function Fact({ icon: FactIcon, value, label }: { icon: Icon; value: string; label: string }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={styles.line}>
      <FactIcon size={16} color={useThemeColors().primary} />
      <Text style={[insightTextStyles.muted, styles.fact]}>
        {emphasize(value)} {label}
      </Text>
    </View>
  );
}

export function StoryCard({ report }: { report: InsightsReport }) {
  const styles = useThemedStyles(themedStyles);
  const {
    range,
    totalActiveSeconds: total,
    windowDays,
    currentStreakDays: streak,
    completedEpisodes,
    completedMovies,
  } = report;
  // Compares the total with that of the previous period. A falsy result leaves the line out.
  const trend = trendSentence(total, report.previousTotalActiveSeconds, range);
  // With nothing finished, the label is blank and the text of `finishedLine` stands alone. The day
  // count is passed twice: the number selects the plural form and the string is displayed, as in
  // "3 of 30 days". A streak of 0 is not shown.
  return (
    <InsightPanel title={t('Summary')} hidesTitle>
      <View>
        <Text style={[insightTextStyles.muted, styles.fact]}>
          {range === 'year' ? t('This year you watched') : t('This month you watched')}
        </Text>
        <Text style={styles.total}>{formatDuration(total)}</Text>
        {trend && <Text style={styles.accent}>{trend}</Text>}
      </View>
      <Fact
        icon={CircleCheck}
        value={finishedLine(completedEpisodes, completedMovies)}
        label={completedEpisodes + completedMovies > 0 ? t('finished') : ''}
      />
      <Fact
        icon={CalendarDays}
        value={t('{activeDays} of {daysCount, plural, one {{days} day} other {{days} days}}', {
          activeDays: String(report.activeDays),
          days: String(windowDays),
          daysCount: windowDays,
        })}
        label={t('with something on')}
      />
      {streak > 0 && (
        <Fact
          icon={Flame}
          value={t('{currentStreakDaysCount, plural, other {{currentStreakDays}-day streak}}', {
            currentStreakDays: String(streak),
            currentStreakDaysCount: streak,
          })}
          label={t('keep it going today')}
        />
      )}
    </InsightPanel>
  );
}

/**
 * The keys must cover each `kind` that `deviceShares` can return, since the icon is looked up
 * without a fallback.
 */
const DEVICE_ICONS = { tv: Tv, phone: Smartphone, desktop: Monitor, web: Globe, other: CircleQuestionMark };

export function ScreensBar({ devices }: { devices: readonly DeviceTime[] }) {
  const styles = useThemedStyles(themedStyles);
  const { primary, textSecondary } = useThemeColors();
  // Each further device is fainter: 1, 0.72, 0.44, 0.16, and then 0.16 for the rest, so none
  // vanishes. The color is worked out once here, so that a bar segment and its legend entry match.
  const shares = deviceShares(devices).map((share, index) => ({
    ...share,
    index,
    backgroundColor: withAlpha(primary, Math.max(0.16, 1 - 0.28 * index)),
  }));
  // A single device would only fill the whole bar, so there is nothing to compare.
  if (shares.length < 2) return null;
  // A segment gets a flex of at least 2, so a share of 0 or 1 percent still shows as a sliver. The
  // legend gives the real percentage. Flex values are relative, so they needn't add up to 100.
  return (
    <InsightPanel title={t('Your screens')}>
      <View aria-hidden style={styles.bar}>
        {shares.map(({ index, pct, backgroundColor }) => (
          <View key={index} style={{ flex: Math.max(pct, 2), backgroundColor }} />
        ))}
      </View>
      <View style={[styles.wrap, styles.legend]}>
        {shares.map(({ index, kind, pct, backgroundColor }) => {
          const KindIcon = DEVICE_ICONS[kind];
          const name = t(DEVICE_NAMES[kind]);
          return (
            <View key={index} role="img" aria-label={`${name} ${pct}%`} style={styles.line}>
              <View style={[styles.dot, { backgroundColor }]} />
              <KindIcon size={14} color={textSecondary} />
              <Text style={insightTextStyles.muted}>
                {name} {emphasize(`${pct}%`)}
              </Text>
            </View>
          );
        })}
      </View>
    </InsightPanel>
  );
}

/**
 * Genres are drawn in the given order, which should be largest first, because the first one sets
 * the scale.
 */
export function TasteChips({ genres }: { genres: readonly GenreTime[] }) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  if (genres.length === 0) return null;
  // Falls back to 1 when the first genre has no time, which avoids dividing by zero.
  const scale = genres[0]?.seconds || 1;
  return (
    <InsightPanel title={t('Your taste')}>
      <View style={styles.wrap}>
        {[...genres.entries()].map(([index, { genre, seconds }]) => {
          // The cap keeps a later genre with more time than the first from exceeding the largest
          // size and tint.
          const weight = Math.min(1, seconds / scale);
          // With 7200 seconds for the first genre, one with 1800 has the weight 0.25. Its
          // background opacity is 0.08 + 0.055 = 0.135, its font size 12 + 1 = 13 and its text
          // opacity 0.7. The first genre gets 0.3, 16 and 1.
          const tint = {
            backgroundColor: withAlpha(primary, 0.08 + 0.22 * weight),
            borderColor: withAlpha(primary, 0.15 + 0.35 * weight),
          };
          return (
            <View
              key={index}
              role="img"
              aria-label={`${genre}, ${formatDuration(seconds)}`}
              style={[styles.chip, tint]}
            >
              <Text
                style={[
                  insightTextStyles.strong,
                  { fontSize: 12 + Math.round(4 * weight), opacity: 0.6 + 0.4 * weight },
                ]}
              >
                {genre}
              </Text>
            </View>
          );
        })}
      </View>
    </InsightPanel>
  );
}

/**
 * A function of the colors, so the styles can be built for the current theme. `overflow: 'hidden'`
 * on the bar clips the outer segments to its rounded ends.
 */
const themedStyles = themed((colors) => ({
  line: { flexDirection: 'row', alignItems: 'center', gap: 8 },
  fact: { fontSize: 14, lineHeight: 20 },
  total: { color: colors.text, fontSize: 44, lineHeight: 54, fontWeight: '800' },
  accent: { color: colors.primary, fontSize: 13, fontWeight: '700' },
  bar: { flexDirection: 'row', gap: 2, height: 12, borderRadius: radius.full, overflow: 'hidden' },
  wrap: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 8 },
  legend: { columnGap: 18 },
  dot: { width: 8, height: 8, borderRadius: radius.full },
  chip: { paddingHorizontal: 12, paddingVertical: 6, borderWidth: 1, borderRadius: radius.full },
}));
