import type { ReactNode } from 'react';
import { Pressable, ScrollView, Text, View } from 'react-native';
import { getPosterSources } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { clamp } from '#/core/values/numbers';
import { t } from '#/i18n/messages';
import { FOCUS_ROW } from '#/platform/input/focusGroups';
import type { Icon } from '#/ui/icons/drawnIcon';
import {
  CalendarDays,
  CircleCheck,
  CircleQuestionMark,
  Flame,
  Globe,
  Monitor,
  Play,
  Smartphone,
  Tv,
} from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { InsightPanel, insightText, strongly } from './InsightPanel';
import {
  DEVICE_NAMES,
  deviceShares,
  finishedLine,
  formatDuration,
  pausedLabel,
  titleInitials,
  trendSentence,
} from './insightsFormat';
import type { DeviceTime, GenreTime, InsightsReport, LongestSession, PausedShow, TopTitle } from './insightsReport';

function Fact({ icon: FactIcon, value, label }: { icon: Icon; value: string; label: string }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={styles.line}>
      <FactIcon size={16} color={useThemeColors().primary} />
      <Text style={[insightText.muted, styles.fact]}>
        {strongly(value)} {label}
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
  const trend = trendSentence(total, report.previousTotalActiveSeconds, range);
  return (
    <InsightPanel title={t('~1t8t8tm')} hidesTitle>
      <View>
        <Text style={[insightText.muted, styles.fact]}>{range === 'year' ? t('~yjxhvc') : t('~1gyt6mz')}</Text>
        <Text style={styles.total}>{formatDuration(total)}</Text>
        {trend && <Text style={styles.accent}>{trend}</Text>}
      </View>
      <Fact
        icon={CircleCheck}
        value={finishedLine(completedEpisodes, completedMovies)}
        label={completedEpisodes + completedMovies > 0 ? t('~1q7o028') : ''}
      />
      <Fact
        icon={CalendarDays}
        value={t('~1gwyknc', {
          activeDays: String(report.activeDays),
          days: String(windowDays),
          daysCount: windowDays,
        })}
        label={t('~15ceczf')}
      />
      {streak > 0 && (
        <Fact
          icon={Flame}
          value={t('~d3v7mm', { currentStreakDays: String(streak), currentStreakDaysCount: streak })}
          label={t('~jhjpnh')}
        />
      )}
    </InsightPanel>
  );
}

function Shelf({ children }: { children: ReactNode }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <ScrollView
      {...FOCUS_ROW}
      horizontal
      showsHorizontalScrollIndicator={false}
      style={styles.shelf}
      contentContainerStyle={styles.shelfContent}
    >
      {children}
    </ScrollView>
  );
}

interface TitleCardProps {
  item: Pick<TopTitle, 'imdbId' | 'title' | 'poster'>;
  type: 'movie' | 'series';
  width: number;
  label: string;
  /** Lies on the poster. */
  badge: ReactNode;
  children: ReactNode;
}

function TitleCard({ item, type, width, label, badge, children }: TitleCardProps) {
  const styles = useThemedStyles(themedStyles);
  const navigation = useRootNavigation();
  const { imdbId: id, title } = item;
  return (
    <Pressable
      role="button"
      aria-label={label}
      onPress={() => id && navigation.navigate('Metadata', { id, type })}
      style={({ pressed }) => [styles.card, { width }, pressed && styles.pressed]}
    >
      <View>
        <NimboImage
          {...getPosterSources(item)}
          recyclingKey={id ?? title}
          fallbackLabel={titleInitials(title)}
          style={[styles.poster, { width, height: width * 1.5 }]}
        />
        {badge}
      </View>
      <Text numberOfLines={1} style={styles.name}>
        {title}
      </Text>
      {children}
    </Pressable>
  );
}

export function PausedShows({ shows }: { shows: readonly PausedShow[] }) {
  const styles = useThemedStyles(themedStyles);
  const { textDark } = useThemeColors();
  if (shows.length === 0) return null;
  const badge = (
    <View style={[styles.badge, styles.play]}>
      <Play size={13} color={textDark} />
    </View>
  );
  return (
    <InsightPanel title={t('~i6bhak')} note={t('~11v5hsk')}>
      <Shelf>
        {shows.map((show) => {
          const [nextSeason, nextEpisode, paused] = [
            String(show.nextSeason),
            String(show.nextEpisode),
            pausedLabel(show.daysAgo),
          ];
          return (
            <TitleCard
              key={show.imdbId}
              item={show}
              type="series"
              width={116}
              badge={badge}
              label={t('~qyojej', { title: show.title, nextSeason, nextEpisode, pausedLabel: paused })}
            >
              <Text style={styles.accent}>{t('~ck04nj', { nextSeason, nextEpisode })}</Text>
              <Text style={styles.small}>{paused}</Text>
            </TitleCard>
          );
        })}
      </Shelf>
    </InsightPanel>
  );
}

const DEVICE_ICONS = { tv: Tv, phone: Smartphone, desktop: Monitor, web: Globe, other: CircleQuestionMark };

export function ScreensBar({ devices }: { devices: readonly DeviceTime[] }) {
  const styles = useThemedStyles(themedStyles);
  const { primary, textSecondary } = useThemeColors();
  const shares = deviceShares(devices).map((share, place) => ({
    ...share,
    place,
    backgroundColor: withAlpha(primary, Math.max(0.16, 1 - 0.28 * place)),
  }));
  if (shares.length < 2) return null;
  return (
    <InsightPanel title={t('~131jnru')}>
      <View aria-hidden style={styles.bar}>
        {shares.map(({ place, pct, backgroundColor }) => (
          <View key={place} style={{ flex: Math.max(pct, 2), backgroundColor }} />
        ))}
      </View>
      <View style={[styles.wrap, styles.legend]}>
        {shares.map(({ place, kind, pct, backgroundColor }) => {
          const KindIcon = DEVICE_ICONS[kind];
          const name = t(DEVICE_NAMES[kind]);
          return (
            <View key={place} role="img" aria-label={`${name} ${pct}%`} style={styles.line}>
              <View style={[styles.dot, { backgroundColor }]} />
              <KindIcon size={14} color={textSecondary} />
              <Text style={insightText.muted}>
                {name} {strongly(`${pct}%`)}
              </Text>
            </View>
          );
        })}
      </View>
    </InsightPanel>
  );
}

const MOST_TITLES = 5;
const SHORTEST_SITTING_SECONDS = 600;

export function TopShelf({
  titles,
  longest,
}: {
  titles: readonly TopTitle[];
  longest: LongestSession | null | undefined;
}) {
  const styles = useThemedStyles(themedStyles);
  if (titles.length === 0) return null;
  const scale = titles[0]?.seconds || 1;
  return (
    <InsightPanel title={t('~8khe61')}>
      <Shelf>
        {[...titles.slice(0, MOST_TITLES).entries()].map(([place, item]) => (
          <TitleCard
            key={place}
            item={item}
            type={item.type === 'movie' ? 'movie' : 'series'}
            width={100}
            label={t('~1iurd17', {
              value: String(place + 1),
              title: item.title,
              formatDuration: formatDuration(item.seconds),
            })}
            badge={
              <View style={[styles.badge, styles.rank]}>
                <Text style={styles.rankText}>{place + 1}</Text>
              </View>
            }
          >
            <Text style={styles.small}>{formatDuration(item.seconds)}</Text>
            <View style={styles.track}>
              <View style={[styles.fill, { width: `${clamp((item.seconds / scale) * 100, 6, 100)}%` }]} />
            </View>
          </TitleCard>
        ))}
      </Shelf>
      {longest && longest.seconds >= SHORTEST_SITTING_SECONDS && (
        <Text style={insightText.muted}>
          {t.rich('~jnrfzs', { formatDuration: formatDuration(longest.seconds), text: strongly })}
          {longest.title ? ` ${t('~1epfy0f', { title: longest.title })}` : ''}
        </Text>
      )}
    </InsightPanel>
  );
}

export function TasteChips({ genres }: { genres: readonly GenreTime[] }) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  if (genres.length === 0) return null;
  const scale = genres[0]?.seconds || 1;
  return (
    <InsightPanel title={t('~nwixc0')}>
      <View style={styles.wrap}>
        {[...genres.entries()].map(([place, { genre, seconds }]) => {
          const weight = Math.min(1, seconds / scale);
          const tint = {
            backgroundColor: withAlpha(primary, 0.08 + 0.22 * weight),
            borderColor: withAlpha(primary, 0.15 + 0.35 * weight),
          };
          return (
            <View
              key={place}
              role="img"
              aria-label={`${genre}, ${formatDuration(seconds)}`}
              style={[styles.chip, tint]}
            >
              <Text
                style={[insightText.strong, { fontSize: 12 + Math.round(4 * weight), opacity: 0.6 + 0.4 * weight }]}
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

const themedStyles = themed((colors) => ({
  line: { flexDirection: 'row', alignItems: 'center', gap: 8 },
  fact: { fontSize: 14, lineHeight: 20 },
  total: { color: colors.text, fontSize: 44, lineHeight: 54, fontWeight: '800' },
  accent: { color: colors.primary, fontSize: 13, fontWeight: '700' },
  shelf: { marginHorizontal: -16, marginVertical: -4 },
  shelfContent: { gap: 12, paddingHorizontal: 16, paddingVertical: 4 },
  card: { gap: 2, borderRadius: radius.md },
  pressed: { opacity: 0.7 },
  poster: { borderRadius: radius.md, overflow: 'hidden' },
  name: { marginTop: 5, color: colors.text, fontSize: 13, fontWeight: '600' },
  small: { color: colors.textSecondary, fontSize: 12 },
  badge: {
    position: 'absolute',
    width: 26,
    height: 26,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.primary,
  },
  play: { bottom: 8, end: 8 },
  rank: { top: 6, start: 6 },
  rankText: { color: colors.textDark, fontSize: 13, fontWeight: '800' },
  track: { height: 4, marginTop: 4, borderRadius: radius.full, backgroundColor: colors.border, overflow: 'hidden' },
  fill: { height: 4, borderRadius: radius.full, backgroundColor: colors.primary },
  bar: { flexDirection: 'row', gap: 2, height: 12, borderRadius: radius.full, overflow: 'hidden' },
  wrap: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 8 },
  legend: { columnGap: 18 },
  dot: { width: 8, height: 8, borderRadius: radius.full },
  chip: { paddingHorizontal: 12, paddingVertical: 6, borderWidth: 1, borderRadius: radius.full },
}));
