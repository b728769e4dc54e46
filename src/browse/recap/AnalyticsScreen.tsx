/*
 * Shows the recap of what a profile watched, or a notice for guests. The recap requests a report
 * for the chosen range, parses it and hands it to the cards, which render nothing of their own
 * state here. A change of range or a retry starts a new request, while the last report stays on
 * screen. Titles in the report pass the allowed-titles hook before a card gets them.
 */
import { useEffect, useState } from 'react';
import { ScrollView, StyleSheet, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { apiErrorMessage } from '#/core/requests/apiErrorMessage';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { deviceTimeZone } from '#/platform/device/locales';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { SegmentedPills } from '#/ui/controls/SegmentedPills';
import { BarChart3 } from '#/ui/icons/icons';
import { NimboSkeleton } from '#/ui/motion/skeletons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { backendQueries, type InsightsRange } from '../backendQueries';
import { BackHeading } from '../screenParts';
import { useAllowedTitles, useProfileKey } from '../useAllowedTitles';
import { ActivityCalendar, RhythmGrid } from './HeatCards';
import { ScreensBar, StoryCard, TasteChips } from './InsightCards';
import { type InsightsReport, readInsightsReport } from './insightsReport';
import { PausedShows, TopShelf } from './TitleCards';

/** What the profile watched, and when. The `key` discards data and pending responses of the previous profile. */
export function AnalyticsScreen() {
  const { bottom } = useSafeAreaInsets();
  const profileKey = useProfileKey();
  // A missing user counts as a guest. For guests `Recap` is never mounted, so no report is
  // requested.
  const isGuest = useAuth((state) => state.user === null || state.isGuest);
  return (
    <ScrollView
      showsVerticalScrollIndicator={false}
      contentContainerStyle={[styles.column, { paddingBottom: bottom + 24 }]}
    >
      <BackHeading title={t('Analytics')} />
      {isGuest ? <GuestNotice /> : <Recap key={profileKey} />}
    </ScrollView>
  );
}

function GuestNotice() {
  const navigation = useRootNavigation();
  return (
    <ScreenNotice
      plain
      icon={BarChart3}
      title={t('Analytics need an account')}
      text={t("You're using Kinzo without an account. Create a free one to see what you watched, and when.")}
    >
      <NimboButton label={t('Create free account')} onPress={() => navigation.navigate('Auth', { mode: 'signup' })} />
    </ScreenNotice>
  );
}

function Recap() {
  // Changing the range runs the request effect again, because it is one of its dependencies.
  const [range, setRange] = useState<InsightsRange>('month');
  /** Undefined until the first response, null if that has no report. Stays while another range loads. */
  const [report, setReport] = useState<InsightsReport | null>();
  // Holds the message to show, and also tells the online handler below whether a retry is due.
  const [failure, setFailure] = useState<string | null>(null);
  // Its value has no meaning beyond being different from the last one, which makes the effect run
  // again for the same range.
  const [tries, setTries] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: `tries` triggers a retry
  useEffect(() => {
    // Each run has its own flag, which the cleanup clears. If the month's response arrives after a
    // switch to the year, it is ignored and can't replace the newer report. The same holds after
    // unmounting.
    let isCurrent = true;
    // Removes the old message as soon as a new attempt starts. If there is no report yet, this
    // brings the skeleton back.
    setFailure(null);
    backendQueries.insights(range, deviceTimeZone()).then(
      (data) => isCurrent && setReport(readInsightsReport(data)),
      (error) => isCurrent && setFailure(apiErrorMessage(error, t('Failed to load your recap'))),
    );
    return () => {
      isCurrent = false;
    };
  }, [range, tries]);
  // Retries only after a failure, so coming online again doesn't reload a report that is already
  // shown.
  useWhenOnline(() => {
    if (failure) setTries(tries + 1);
  });

  // The skeleton appears only before the first response. If loading another range fails, the
  // message stands above the previous report. `Cards` is keyed by the range of the report, not the
  // selected one, so it remounts when the new data arrives, and a label held by a tapped cell
  // doesn't carry over.
  return (
    <View style={styles.cards}>
      <Text style={styles.subtitle}>{t('What you watched, when, and what is waiting for you.')}</Text>
      <SegmentedPills
        dense
        options={[
          { value: 'month', label: t('This month') },
          { value: 'year', label: t('This year') },
        ]}
        value={range}
        commitOnPress={() => true}
        onChange={(value) => setRange(value as InsightsRange)}
      />
      {report === undefined && !failure && (
        <View role="progressbar" aria-label={t('Loading')} style={styles.skeleton}>
          <NimboSkeleton height={132} borderRadius={radius.xl} />
          <NimboSkeleton height={88} borderRadius={radius.xl} />
          <NimboSkeleton height={88} borderRadius={radius.xl} />
        </View>
      )}
      {failure && (
        <Text role="alert" style={styles.failure}>
          {failure}
        </Text>
      )}
      {report && <Cards key={report.range} report={report} />}
    </View>
  );
}

/**
 * Both title hooks must run before the early return, since React needs the same hooks in each
 * render.
 */
function Cards({ report }: { report: InsightsReport }) {
  // The allowed-titles hook gets a `type` with each title, so the paused shows are marked as
  // series here.
  const shows = useAllowedTitles(report.pausedShows.map((show) => ({ ...show, type: 'series' })));
  const titles = useAllowedTitles(report.topTitles);
  // The longest session could belong to a top title that was filtered out. If 5 top titles shrink
  // to 4, `TopShelf` therefore gets only the session's seconds, without its other fields.
  const { longestSession: longest } = report;
  // Paused shows count on their own: a period with no watched time still gets its cards if a show
  // is waiting.
  if (report.totalActiveSeconds <= 0 && report.pausedShows.length === 0)
    return <ScreenNotice plain icon={BarChart3} text={t('Nothing here yet. Start watching and this fills in.')} />;
  return (
    <>
      <StoryCard report={report} />
      <PausedShows shows={shows} />
      <ActivityCalendar report={report} />
      <RhythmGrid report={report} />
      <ScreensBar devices={report.devices} />
      <TopShelf
        titles={titles}
        longest={longest && titles.length < report.topTitles.length ? { seconds: longest.seconds } : longest}
      />
      <TasteChips genres={report.topGenres} />
    </>
  );
}

const styles = StyleSheet.create({
  column: { flexGrow: 1, width: '100%', maxWidth: 760, alignSelf: 'center' },
  cards: { flexGrow: 1, gap: 14, paddingHorizontal: 16 },
  subtitle: { color: colors.textSecondary, fontSize: 14, lineHeight: 20 },
  skeleton: { gap: 14 },
  failure: { paddingVertical: 16, color: colors.error, fontSize: 14, textAlign: 'center' },
});
