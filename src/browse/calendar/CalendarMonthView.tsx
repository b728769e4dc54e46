import { useState } from 'react';
import { Pressable, Text, View } from 'react-native';
import { GestureDetector, usePanGesture } from 'react-native-gesture-handler';
import { scheduleOnRN } from 'react-native-worklets';
import { getPosterSources } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { clamp } from '#/core/values/numbers';
import { t } from '#/i18n/messages';
import { isRightToLeft } from '#/platform/device/locales';
import { FOCUS_ROW } from '#/platform/input/focusGroups';
import { claimSwipes } from '#/platform/input/swipes';
import { NimboButton } from '#/ui/controls/NimboButton';
import { RoundButton } from '#/ui/form/RoundButton';
import { ChevronLeft, ChevronRight } from '#/ui/icons/icons';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { ScrollProps } from '../CardGrid';
import { AgendaList } from './AgendaList';
import { CALENDAR_COLUMN } from './CalendarEpisodeRow';
import {
  buildMonthGrid,
  defaultSelectedDay,
  gridLocale,
  type MonthCell,
  monthOf,
  monthTitle,
  rowsByDay,
  shiftMonth,
  weekdayHeaders,
} from './calendarMonth';
import type { Calendar } from './useCalendar';

const EDGE = 12;
const GAP = 2;
const SWIPE_START = 16;
const MIN_SWIPE = 48;
const PHONE_CELL = 58;
/** Aspect ratio of a poster (width / height). */
const THUMB_SHAPE = 0.68;
/** Width that a low cell (see `isLow`) needs in addition to its two posters, for the date and the gaps. */
const BESIDE_THUMBS = 64;

/** A month with the posters of each day's series, above the episodes of the chosen day. */
export function CalendarMonthView({ calendar, scrollProps }: { calendar: Calendar; scrollProps: ScrollProps }) {
  const styles = useThemedStyles(themedStyles);
  const { isTablet, width, height } = useResponsiveLayout();
  const { agenda, today } = calendar;
  const [{ month, chosen }, setSelection] = useState({ month: monthOf(today), chosen: '' });
  const rows = rowsByDay(agenda);
  const selected = chosen || defaultSelectedDay(month, today, rows);
  const cellHeight = isTablet ? clamp(Math.floor((height * 0.55 - 70) / 6), PHONE_CELL, 92) : PHONE_CELL;
  const cellWidth = (Math.min(width, CALENDAR_COLUMN.maxWidth) - 2 * EDGE) / 7 - GAP;
  const isLow = cellWidth > 1.75 * cellHeight;
  const thumbHeight = isLow
    ? Math.min(cellHeight - 10, Math.floor((cellWidth - BESIDE_THUMBS) / 2 / THUMB_SHAPE))
    : cellHeight - 36;
  const choose = (day: string) => setSelection({ month: monthOf(day), chosen: day });
  const turn = (delta: number) => setSelection((last) => ({ month: shiftMonth(last.month, delta), chosen: '' }));
  const forward = isRightToLeft() ? 1 : -1;
  const swipe = usePanGesture({
    activeOffsetX: [-SWIPE_START, SWIPE_START],
    failOffsetY: [-SWIPE_START, SWIPE_START],
    onDeactivate: ({ translationX }) => {
      'worklet';
      // `translationX` doesn't include the first `SWIPE_START` units of the swipe.
      if (Math.abs(translationX) >= MIN_SWIPE - SWIPE_START) scheduleOnRN(turn, Math.sign(translationX) * forward);
    },
  });

  // The grid scrolls together with the episodes below it. A fixed grid would fill a low window.
  const grid = (
    <View style={[CALENDAR_COLUMN, styles.month]}>
      <View style={styles.bar}>
        <RoundButton icon={ChevronLeft} label={t('Previous month')} size={36} onPress={() => turn(-1)} />
        <Text role="heading" aria-level={2} aria-live="polite" numberOfLines={1} style={styles.title}>
          {monthTitle(month)}
        </Text>
        <RoundButton icon={ChevronRight} label={t('Next month')} size={36} onPress={() => turn(1)} />
        <NimboButton
          kind="text"
          muted={selected === today}
          label={t('Today')}
          accessibilityLabel={t('Go to today')}
          onPress={() => choose(today)}
        />
      </View>
      <GestureDetector gesture={swipe} touchAction="pan-y">
        <View ref={claimSwipes}>
          <View aria-hidden style={styles.week}>
            {[...weekdayHeaders().entries()].map(([weekday, name]) => (
              <Text key={weekday} style={[styles.weekday, isLow && styles.lowWeekday]}>
                {name}
              </Text>
            ))}
          </View>
          {buildMonthGrid(month, rows, today).map((week) => (
            <View key={week[0]?.day} {...FOCUS_ROW} style={styles.week}>
              {week.map((cell) => (
                <DayCell
                  key={cell.day}
                  cell={cell}
                  height={cellHeight}
                  thumbHeight={thumbHeight}
                  isLow={isLow}
                  isSelected={cell.day === selected}
                  onPress={choose}
                />
              ))}
            </View>
          ))}
        </View>
      </GestureDetector>
    </View>
  );

  return (
    <AgendaList
      days={[{ day: selected, rows: [...(rows.get(selected) ?? [])] }]}
      calendar={calendar}
      scrollProps={scrollProps}
      header={grid}
      locale={gridLocale()}
    />
  );
}

interface DayCellProps {
  cell: MonthCell;
  height: number;
  thumbHeight: number;
  /** Whether the cell is wide and low, with its posters beside the date instead of below it. */
  isLow: boolean;
  isSelected: boolean;
  onPress: (day: string) => void;
}

function DayCell({
  cell: { day, date, inMonth, isToday, thumbs, overflow },
  height,
  thumbHeight,
  isLow,
  isSelected,
  onPress,
}: DayCellProps) {
  const styles = useThemedStyles(themedStyles);
  const thumb = { height: thumbHeight, width: Math.round(thumbHeight * THUMB_SHAPE) };
  const count = thumbs.length + overflow;
  return (
    <Pressable
      role="button"
      aria-pressed={isSelected}
      accessibilityHint={count > 0 ? t('{day}, {count, plural, one {# show} other {# shows}}', { day, count }) : day}
      onPress={() => onPress(day)}
      style={[styles.cell, isLow && styles.lowCell, { height }, isSelected && styles.selected]}
    >
      <View style={[styles.badge, isToday && styles.todayBadge]}>
        <Text style={[styles.date, !inMonth && styles.otherDate, isToday && styles.todayDate]}>{date}</Text>
      </View>
      <View style={[styles.thumbs, { height: thumb.height }, !inMonth && styles.faint]}>
        {thumbs.map(({ seriesId: id, poster }) => {
          const sources = getPosterSources({ id, poster });
          return sources.uri ? (
            <NimboImage key={id} {...sources} recyclingKey={`cal-${id}`} style={[styles.thumb, thumb]} />
          ) : (
            <View key={id} style={styles.dot} />
          );
        })}
      </View>
      {overflow > 0 && <Text style={styles.overflow}>+{overflow}</Text>}
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  month: { paddingHorizontal: EDGE },
  bar: { flexDirection: 'row', alignItems: 'center', gap: 8, paddingHorizontal: 4, marginBottom: 6 },
  title: { flex: 1, color: colors.text, fontSize: 17, fontWeight: '800', textAlign: 'center' },
  week: { flexDirection: 'row', gap: GAP },
  weekday: {
    flex: 1,
    paddingBottom: 6,
    color: colors.textSecondary,
    fontSize: 12,
    fontWeight: '700',
    textAlign: 'center',
  },
  cell: { flex: 1, alignItems: 'center', borderRadius: radius.md, borderWidth: 1, borderColor: 'transparent' },
  lowWeekday: { paddingStart: 14, textAlign: 'left' },
  lowCell: { flexDirection: 'row', gap: 6, paddingStart: 6 },
  selected: { backgroundColor: colors.primaryMuted, borderColor: withAlpha(colors.primary, 0.5) },
  badge: {
    minWidth: 22,
    height: 20,
    marginVertical: 2,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
  },
  todayBadge: { backgroundColor: colors.primary },
  date: { color: colors.text, fontSize: 12, fontWeight: '700' },
  otherDate: { color: 'rgba(255, 255, 255, 0.48)', fontWeight: '400' },
  todayDate: { color: colors.textDark },
  thumbs: { flexDirection: 'row', alignItems: 'center', gap: 2 },
  faint: { opacity: 0.35 },
  thumb: { borderRadius: 3, overflow: 'hidden' },
  dot: { width: 6, height: 6, borderRadius: radius.full, backgroundColor: colors.primary },
  overflow: { color: colors.textSecondary, fontSize: 9, lineHeight: 10, fontWeight: '700' },
}));
