import { LegendList } from '@legendapp/list/react-native';
import type { ReactElement } from 'react';
import { Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { focusInsets, STICKY } from '#/platform/views/viewStyles';
import { PullToRefresh } from '#/ui/controls/PullToRefresh';
import { tabBarClearance } from '#/ui/layout/tabBarSize';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { ScrollProps } from '../CardGrid';
import { CALENDAR_COLUMN, CalendarEpisodeRow } from './CalendarEpisodeRow';
import { type AgendaDay, dayLabel } from './calendarAgenda';
import type { Calendar } from './useCalendar';

interface AgendaListProps {
  days: AgendaDay[];
  calendar: Calendar;
  scrollProps: ScrollProps;
  header?: ReactElement;
  locale?: string;
}

/** Days with their episodes, under sticky headings. */
export function AgendaList({ days, calendar, scrollProps, header, locale }: AgendaListProps) {
  const { today, refreshing, reload } = calendar;
  const styles = useThemedStyles(themedStyles);
  const clearance = tabBarClearance(useSafeAreaInsets().bottom);
  return (
    <PullToRefresh refreshing={refreshing} onRefresh={reload}>
      <LegendList
        {...scrollProps}
        data={days}
        extraData={today}
        keyExtractor={({ day }) => day}
        estimatedItemSize={140}
        showsVerticalScrollIndicator={false}
        style={[styles.list, focusInsets({ top: 48, bottom: clearance })]}
        contentContainerStyle={{ paddingBottom: clearance }}
        ListHeaderComponent={<View>{header}</View>}
        renderItem={({ item: { day, rows } }: { item: AgendaDay }) => (
          <View role="group" aria-label={dayLabel(day, today, locale)} style={CALENDAR_COLUMN}>
            <View style={[styles.band, STICKY]}>
              <Text role="heading" aria-level={2} style={[styles.day, day === today && styles.today]}>
                {dayLabel(day, today, locale)}
              </Text>
            </View>
            {rows.map((row) => (
              <CalendarEpisodeRow key={row.key} item={row} />
            ))}
            {rows.length === 0 && <Text style={styles.none}>{t('No episodes on this day.')}</Text>}
          </View>
        )}
      />
    </PullToRefresh>
  );
}

const themedStyles = themed((colors) => ({
  list: { flex: 1 },
  band: {
    paddingHorizontal: 16,
    paddingTop: 12,
    paddingBottom: 10,
    backgroundImage: `linear-gradient(to bottom, ${colors.rootBackground} 70%, transparent)`,
  },
  day: { color: colors.text, fontSize: 16, fontWeight: '800' },
  today: { color: colors.primary },
  none: { paddingHorizontal: 16, color: colors.textSecondary, fontSize: 14 },
}));
