/*
 * Draws two heat maps from a report: watching per day, as a month grid or a year strip, and
 * watching by weekday and block of the day. Both shade their cells through the same hook, which
 * maps a level to an opacity of the theme's primary color. Pressing a cell in the month or rhythm
 * grid stores its label in the card, which shows it in the text line below. Without usable data
 * the cards render nothing.
 */
import { type ComponentRef, useRef, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { isRightToLeft } from '#/platform/device/locales';
import { FOCUS_ROW } from '#/platform/input/focusGroups';
import { FitLabel } from '#/ui/text/FitLabel';
import { colors, withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { emphasize, InsightPanel, insightTextStyles } from './InsightPanel';
import {
  bestDay,
  type CalendarWeek,
  calendarWeeks,
  dayLabel,
  formatDuration,
  heatLevel,
  parseDay,
  primeTimeSentence,
  RHYTHM_COLUMNS,
  rhythmCellLabel,
  WEEKDAYS,
  weekdayName,
} from './insightsFormat';
import type { InsightsReport } from './insightsReport';

/**
 * Indexed by heat level, 0 to 4. The legend draws one dot per entry, so its length also sets the
 * number of legend steps.
 */
const OPACITIES = [0, 0.24, 0.45, 0.7, 1];

/**
 * Returns a function rather than a style, so that one hook call serves all cells of a grid.
 */
function useHeat(): (level: number) => { backgroundColor: string } {
  const { primary } = useThemeColors();
  // Level 2 gives the primary color at 0.45. Level 0 gets a faint white instead of full
  // transparency, which keeps empty days visible as cells. A level beyond the table is drawn fully
  // opaque.
  return (level) => ({
    backgroundColor: level > 0 ? withAlpha(primary, OPACITIES[level] ?? 1) : 'rgba(255, 255, 255, 0.05)',
  });
}

/**
 * `today` is compared with the cells' `date` as a string, so both must have the same format.
 */
interface WeeksProps {
  weeks: CalendarWeek[];
  today: string | undefined;
}

/**
 * A week can begin with empty cells, so the first real day supplies the React key.
 */
const keyOf = (week: CalendarWeek) => week.find(Boolean)?.date;

/**
 * Each week is a row whose cell index is the weekday. Days outside the period are drawn as blank
 * cells, since without them the others would move out of their weekday column. From level 3 on,
 * the fill is strong enough that the date switches to the dark text color.
 */
function MonthGrid({ weeks, today, onPress }: WeeksProps & { onPress: (label: string) => void }) {
  const heat = useHeat();
  const { textDark } = useThemeColors();
  return (
    <View role="group" aria-label={t('Watching per day')} style={styles.month}>
      <View aria-hidden style={styles.week}>
        {WEEKDAYS.map((weekday) => (
          <Text key={weekday} numberOfLines={1} style={[styles.head, styles.share]}>
            {weekdayName(weekday)}
          </Text>
        ))}
      </View>
      {weeks.map((week) => (
        <View key={keyOf(week)} {...FOCUS_ROW} style={styles.week}>
          {[...week.entries()].map(([weekday, cell]) =>
            cell ? (
              <Pressable
                key={weekday}
                role="button"
                aria-label={cell.label}
                onPress={() => onPress(cell.label)}
                style={[styles.day, heat(cell.level), cell.date === today && styles.marked]}
              >
                <Text style={[styles.date, cell.level >= 3 && { color: textDark }]}>{parseDay(cell.date)?.day}</Text>
              </Pressable>
            ) : (
              <View key={weekday} style={styles.day} />
            ),
          )}
        </View>
      ))}
    </View>
  );
}

/**
 * Each week is a column here. The strip jumps to its far end when its content width becomes known
 * or changes, so the latest weeks are in view first. In right-to-left layouts the offset is
 * negated. Its cells can't be pressed; they only carry their label for screen readers.
 */
function YearStripView({ weeks, today }: WeeksProps) {
  const heat = useHeat();
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null);
  return (
    <ScrollView
      ref={scroller}
      horizontal
      tabIndex={0}
      role="group"
      aria-label={t('Watching per day')}
      showsHorizontalScrollIndicator={false}
      onContentSizeChange={(width) =>
        scroller.current?.scrollTo({ x: isRightToLeft() ? -width : width, animated: false })
      }
      contentContainerStyle={{ gap: 3 }}
    >
      {weeks.map((week) => {
        // Finds the first of a month in this week, which puts the month's name above the column. A
        // week holds at most one. The top padding of 17 reserves room in all columns, so those
        // without a name stay aligned.
        const first = week.find((cell) => cell?.date.endsWith('-01'));
        return (
          <View key={keyOf(week)} style={{ gap: 3, paddingTop: 17 }}>
            {first && <Text style={styles.monthName}>{parseDay(first.date)?.month}</Text>}
            {[...week.entries()].map(([weekday, cell]) =>
              cell ? (
                <View
                  key={weekday}
                  role="img"
                  aria-label={cell.label}
                  style={[styles.dot, heat(cell.level), cell.date === today && styles.markedDot]}
                />
              ) : (
                <View key={weekday} style={styles.dot} />
              ),
            )}
          </View>
        );
      })}
    </ScrollView>
  );
}

export function ActivityCalendar({ report: { dailyActivity: days, range } }: { report: InsightsReport }) {
  const heat = useHeat();
  // Empty until a day is pressed, and until then the footer shows the best day. Only the month
  // grid sets it.
  const [held, setHeld] = useState('');
  const weeks = calendarWeeks(days);
  const best = bestDay(days);
  // Takes the last day of the report as today, so the marker relies on the days being in ascending
  // order and ending with the current one.
  const today = days.at(-1)?.date;
  if (weeks.length === 0) return null;
  return (
    <InsightPanel title={t('Your days')}>
      {range === 'year' ? (
        <YearStripView weeks={weeks} today={today} />
      ) : (
        <MonthGrid weeks={weeks} today={today} onPress={setHeld} />
      )}
      <View style={styles.foot}>
        <Text aria-live="polite" style={insightTextStyles.muted}>
          {held ||
            (best
              ? t.rich('Best day: <text>{dayLabel}</text>, {formatDuration}', {
                  dayLabel: dayLabel(best.date),
                  formatDuration: formatDuration(best.seconds),
                  text: emphasize,
                })
              : t('No watching yet in this period.'))}
        </Text>
        <View aria-hidden style={styles.legend}>
          <Text style={styles.head}>{t('less')}</Text>
          {[...OPACITIES.keys()].map((level) => (
            <View key={level} style={[styles.dot, heat(level)]} />
          ))}
          <Text style={styles.head}>{t('more')}</Text>
        </View>
      </View>
    </InsightPanel>
  );
}

/**
 * Weekday and block are the indexes into `rhythm`, and the peak is found by comparing both. A
 * missing peak marks no cell.
 */
export function RhythmGrid({ report: { rhythm, rhythmPeak: peak } }: { report: InsightsReport }) {
  const heat = useHeat();
  const [held, setHeld] = useState('');
  // The 0 keeps an empty grid from giving -Infinity.
  const largest = Math.max(0, ...rhythm.flat());
  // Rows are labelled by their index, so a grid without exactly one row per weekday can't be
  // shown. A grid without any watched time is left out too.
  if (rhythm.length !== WEEKDAYS.length || largest <= 0) return null;
  // Shades are relative to the largest block of this report, so the same color can stand for
  // different times in two reports.
  return (
    <InsightPanel title={t('When you watch')} note={primeTimeSentence(peak)}>
      <View role="group" aria-label={t('Watching by weekday and time of day')} style={styles.rhythm}>
        <View aria-hidden style={styles.blocks}>
          <View style={styles.weekday} />
          {RHYTHM_COLUMNS.map((hour) => (
            <Text key={hour} style={[styles.head, styles.share]}>
              {hour}
            </Text>
          ))}
        </View>
        {[...rhythm.entries()].map(([weekday, blocks]) => (
          <View key={weekday} {...FOCUS_ROW} style={styles.blocks}>
            <FitLabel style={[styles.head, styles.weekday]}>{weekdayName(weekday)}</FitLabel>
            {[...blocks.entries()].map(([block, seconds]) => (
              <Pressable
                key={block}
                role="button"
                aria-label={rhythmCellLabel(weekday, block, seconds)}
                onPress={() => setHeld(rhythmCellLabel(weekday, block, seconds))}
                style={[
                  styles.block,
                  heat(heatLevel(seconds, largest)),
                  peak?.weekday === weekday && peak.block === block && styles.marked,
                ]}
              />
            ))}
          </View>
        ))}
      </View>
      <Text aria-live="polite" style={insightTextStyles.muted}>
        {held || t('Tap a block to see its time.')}
      </Text>
    </InsightPanel>
  );
}

/**
 * The markers are inset shadows, which take no layout space as a border would. `monthName` is
 * positioned absolutely because its 48 would otherwise widen a column of 11.
 */
const styles = StyleSheet.create({
  month: { width: '100%', maxWidth: 440, alignSelf: 'center', gap: 4 },
  week: { flexDirection: 'row', gap: 4 },
  head: { color: colors.textSecondary, fontSize: 11, fontWeight: '600' },
  share: { flex: 1, textAlign: 'center' },
  day: { flex: 1, aspectRatio: 1, alignItems: 'center', justifyContent: 'center', borderRadius: radius.md },
  date: { color: colors.text, fontSize: 13, fontWeight: '600' },
  marked: { boxShadow: 'inset 0 0 0 2px #ffffff' },
  monthName: { position: 'absolute', top: 0, start: 0, width: 48, color: colors.textSecondary, fontSize: 10 },
  dot: { width: 11, height: 11, borderRadius: radius.full },
  markedDot: { boxShadow: 'inset 0 0 0 1px #ffffff' },
  foot: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', gap: 12 },
  legend: { flexDirection: 'row', alignItems: 'center', gap: 3 },
  rhythm: { gap: 3 },
  blocks: { flexDirection: 'row', alignItems: 'center', gap: 3 },
  weekday: { width: 38 },
  block: { flex: 1, height: 26, borderRadius: radius.sm },
});
