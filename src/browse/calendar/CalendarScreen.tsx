import { startTransition, useState } from 'react';
import { Pressable, View } from 'react-native';
import { orRestartHint } from '#/core/requests/restartHint';
import { storage } from '#/core/storage';
import { useTimeZone } from '#/core/useToday';
import { message, t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { SegmentedPills } from '#/ui/controls/SegmentedPills';
import { CalendarDays, List } from '#/ui/icons/icons';
import { NimboSwap } from '#/ui/motion/NimboSwap';
import { NimboSkeleton } from '#/ui/motion/skeletons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { SnowListEdge } from '#/ui/winter/SnowListEdge';
import { useSnowScroll, WinterSnow } from '#/ui/winter/WinterSnow';
import type { ScrollProps } from '../CardGrid';
import { LibraryBoundary } from '../LibraryBoundary';
import { Pane, TabHeading } from '../screenParts';
import { useProfileKey } from '../useAllowedTitles';
import { AgendaList } from './AgendaList';
import { CALENDAR_COLUMN } from './CalendarEpisodeRow';
import { CalendarMonthView } from './CalendarMonthView';
import type { AgendaDay, AgendaWindow } from './calendarAgenda';
import { type Calendar, useCalendar } from './useCalendar';

type CalendarView = 'list' | 'month';
type Page = AgendaWindow | 'month';

/** Storage key of the chosen view, which all profiles on the device share. */
const CALENDAR_VIEW_KEY = 'calendar_view';
/** Height of the snowy edge above the list. It ends where the text of a sticky heading begins, so as not to dim it. */
const SNOW_EDGE = 12;
const VIEWS = [
  { id: 'list', icon: List, label: message('List view') },
  { id: 'month', icon: CalendarDays, label: message('Month view') },
] as const;

const countOf = (days: readonly AgendaDay[]) => days.reduce((sum, { rows }) => sum + rows.length, 0);

/** The fourth tab: when the episodes of the profile's series come out. */
export function CalendarScreen() {
  return <Releases key={`${useProfileKey()} ${useTimeZone()}`} />;
}

function Releases() {
  const styles = useThemedStyles(themedStyles);
  const { primary, iconInactive } = useThemeColors();
  const { scrollY, scrollProps } = useSnowScroll();
  const calendar = useCalendar();
  const [view, setView] = useState<CalendarView>(() =>
    storage.getItem(CALENDAR_VIEW_KEY) === 'month' ? 'month' : 'list',
  );
  const [tab, setTab] = useState<AgendaWindow>('upcoming');
  const page: Page = view === 'month' ? 'month' : tab;
  const [opened, setOpened] = useState([page]);
  if (!opened.includes(page)) setOpened([...opened, page]);

  const upcoming = countOf(calendar.agenda.upcoming);
  const recent = countOf(calendar.agenda.recent);
  const chooseView = (next: CalendarView) => {
    storage.setItem(CALENDAR_VIEW_KEY, next);
    startTransition(() => setView(next));
  };

  return (
    <View style={styles.whole}>
      <WinterSnow fill scrollY={scrollY} />
      <View style={CALENDAR_COLUMN}>
        <TabHeading title={t('Calendar')}>
          {VIEWS.map(({ id, icon: ViewIcon, label }) => (
            <Pressable
              key={id}
              role="button"
              aria-label={t(label)}
              aria-pressed={id === view}
              hitSlop={2}
              onPress={() => chooseView(id)}
              style={[styles.viewButton, id === view && styles.chosenView]}
            >
              <ViewIcon size={20} color={id === view ? primary : iconInactive} />
            </Pressable>
          ))}
        </TabHeading>
        {view === 'list' && (
          <View style={styles.pills}>
            <SegmentedPills
              dense
              options={[
                {
                  value: 'upcoming',
                  label:
                    upcoming > 0 ? t('Coming Up {upcomingCount}', { upcomingCount: String(upcoming) }) : t('Coming Up'),
                },
                {
                  value: 'recent',
                  label:
                    recent > 0
                      ? t('Recently Released {recentCount}', { recentCount: String(recent) })
                      : t('Recently Released'),
                },
              ]}
              value={tab}
              commitOnPress={(value) => opened.includes(value as Page)}
              onChange={(value) => startTransition(() => setTab(value as AgendaWindow))}
            />
          </View>
        )}
      </View>
      <View style={styles.whole}>
        <Pages calendar={calendar} page={page} opened={opened} scrollProps={scrollProps} />
        {page !== 'month' && <SnowListEdge scrollY={scrollY} height={SNOW_EDGE} />}
      </View>
    </View>
  );
}

interface PagesProps {
  calendar: Calendar;
  page: Page;
  /** Pages that have been shown. They stay mounted. */
  opened: readonly Page[];
  scrollProps: ScrollProps;
}

function Pages({ calendar, page, opened, scrollProps }: PagesProps) {
  const styles = useThemedStyles(themedStyles);
  const { agenda } = calendar;
  if (calendar.loading) return <CalendarSkeleton />;
  if (!calendar.followsAny) {
    return (
      <LibraryBoundary>
        <ScreenNotice plain icon={CalendarDays} text={t('Add series to your library to see new episodes here.')} />
      </LibraryBoundary>
    );
  }
  if (calendar.failed) {
    return (
      <ScreenNotice
        plain
        icon={CalendarDays}
        title={t("Couldn't load the calendar")}
        text={orRestartHint(t('Check your connection and try again.'))}
      >
        <NimboButton label={t('Retry')} onPress={calendar.reload} style={styles.retry} />
      </ScreenNotice>
    );
  }
  return (
    <NimboSwap swapKey={page} style={styles.whole}>
      {opened.map((id) => (
        <Pane key={id} active={id === page}>
          {id === 'month' ? (
            <CalendarMonthView calendar={calendar} scrollProps={scrollProps} />
          ) : agenda[id].length > 0 ? (
            <AgendaList days={agenda[id]} calendar={calendar} scrollProps={scrollProps} />
          ) : (
            <ScreenNotice
              plain
              icon={CalendarDays}
              text={
                id === 'upcoming' ? t('Nothing new in the next 60 days.') : t('Nothing released in the last 30 days.')
              }
            />
          )}
        </Pane>
      ))}
    </NimboSwap>
  );
}

function CalendarSkeleton() {
  const styles = useThemedStyles(themedStyles);
  return (
    <View role="progressbar" aria-label={t('Loading the calendar')} style={CALENDAR_COLUMN}>
      {[0, 1, 2].map((day) => (
        <View key={day} style={styles.skeletonDay}>
          <NimboSkeleton width={120} height={18} borderRadius={radius.sm} />
          {[0, 1].map((row) => (
            <View key={row} style={styles.skeletonRow}>
              <NimboSkeleton width={48} height={72} borderRadius={radius.md} />
              <View style={styles.skeletonTexts}>
                <NimboSkeleton width="70%" height={14} borderRadius={radius.xs} />
                <NimboSkeleton width="40%" height={12} borderRadius={radius.xs} />
              </View>
            </View>
          ))}
        </View>
      ))}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  whole: { flex: 1, overflow: 'hidden' },
  viewButton: {
    width: 40,
    height: 40,
    marginStart: 4,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
  },
  chosenView: { backgroundColor: colors.primaryMuted },
  pills: { paddingHorizontal: 16, paddingBottom: 6 },
  retry: { minWidth: 160, marginTop: 8 },
  skeletonDay: { gap: 14, paddingHorizontal: 16, paddingTop: 16 },
  skeletonRow: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  skeletonTexts: { flex: 1, gap: 8 },
}));
