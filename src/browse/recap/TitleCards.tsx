import type { ReactNode } from 'react';
import { Pressable, ScrollView, Text, View } from 'react-native';
import { getPosterSources } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { clamp } from '#/core/values/numbers';
import { t } from '#/i18n/messages';
import { titleInitials } from '#/library/titles/titleText';
import { FOCUS_ROW } from '#/platform/input/focusGroups';
import { Play } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { emphasize, InsightPanel, insightTextStyles } from './InsightPanel';
import { detailsTypeOf, formatDuration, pausedLabel } from './insightsFormat';
import type { LongestSession, PausedShow, TopTitle } from './insightsReport';

function TitleRow({ children }: { children: ReactNode }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <ScrollView
      {...FOCUS_ROW}
      horizontal
      showsHorizontalScrollIndicator={false}
      style={styles.row}
      contentContainerStyle={styles.rowContent}
    >
      {children}
    </ScrollView>
  );
}

interface TitleCardProps {
  item: Pick<TopTitle, 'imdbId' | 'title' | 'poster'>;
  type: string;
  width: number;
  label: string;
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
      accessibilityHint={label}
      onPress={() => id && navigation.navigate('Metadata', { id, type })}
      style={({ pressed }) => [styles.card, { width }, pressed && styles.pressed]}
    >
      <View aria-hidden>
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
    <InsightPanel title={t('Pick these back up')} note={t('Shows you were in the middle of.')}>
      <TitleRow>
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
              label={t('{title}, next: season {nextSeason} episode {nextEpisode}, {pausedLabel}', {
                title: show.title,
                nextSeason,
                nextEpisode,
                pausedLabel: paused,
              })}
            >
              <Text style={styles.accent}>{t('Next: S{nextSeason} E{nextEpisode}', { nextSeason, nextEpisode })}</Text>
              <Text style={styles.small}>{paused}</Text>
            </TitleCard>
          );
        })}
      </TitleRow>
    </InsightPanel>
  );
}

const MAX_TITLES = 5;
const MIN_SITTING_SECONDS = 600;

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
    <InsightPanel title={t('Most watched')}>
      <TitleRow>
        {[...titles.slice(0, MAX_TITLES).entries()].map(([index, item]) => (
          <TitleCard
            key={index}
            item={item}
            type={detailsTypeOf(item)}
            width={100}
            label={t('Number {value}, {title}, {formatDuration}', {
              value: String(index + 1),
              title: item.title,
              formatDuration: formatDuration(item.seconds),
            })}
            badge={
              <View style={[styles.badge, styles.rank]}>
                <Text style={styles.rankText}>{index + 1}</Text>
              </View>
            }
          >
            <Text style={styles.small}>{formatDuration(item.seconds)}</Text>
            <View style={styles.track}>
              <View style={[styles.fill, { width: `${clamp((item.seconds / scale) * 100, 6, 100)}%` }]} />
            </View>
          </TitleCard>
        ))}
      </TitleRow>
      {longest && longest.seconds >= MIN_SITTING_SECONDS && (
        <Text style={insightTextStyles.muted}>
          {t.rich('Longest sitting: <text>{formatDuration}</text>', {
            formatDuration: formatDuration(longest.seconds),
            text: emphasize,
          })}
          {longest.title ? ` ${t('of {title}', { title: longest.title })}` : ''}
        </Text>
      )}
    </InsightPanel>
  );
}

const themedStyles = themed((colors) => ({
  accent: { color: colors.primary, fontSize: 13, fontWeight: '700' },
  row: { marginHorizontal: -16, marginVertical: -4 },
  rowContent: { gap: 12, paddingHorizontal: 16, paddingVertical: 4 },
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
}));
