import { type ComponentRef, memo, type Ref, useEffect, useEffectEvent, useRef, useState } from 'react';
import { PixelRatio, StyleSheet, View } from 'react-native';
import { isScheduledVideo, metaProtocol } from '#/addons/protocol/addonProtocolHelpers';
import { getStillSources } from '#/cards/artwork/imageAddresses';
import { useStableCallback } from '#/cards/useStableCallback';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useLoaded } from '#/core/useLoaded';
import { parseNumber } from '#/core/values/numbers';
import { t } from '#/i18n/messages';
import { airedEpisodes, episodeDisplayTitle, hasAired } from '#/library/episodes/episodeHelpers';
import { haptic } from '#/platform/input/haptics';
import { ListChunk, onScrollEnd, scrollViewTo } from '#/platform/views/scrolling';
import { useRootNavigation } from '#/ui/navigation/routes';
import { DetailsSectionTitle } from '../DetailsSectionTitle';
import { SeasonStrip, type SeasonTab } from '../SeasonStrip';
import { episodeLaunch, type ShownTitle } from '../title/titleLaunch';
import { EPISODE_THUMB_WIDTH, EpisodeListRow, type EpisodeListRowProps } from './EpisodeListRow';
import { EpisodeMarkSheet, type MarkTarget } from './EpisodeMarkSheet';
import {
  episodeDateLabel,
  episodeRatingLabel,
  episodeRuntimeLabel,
  isSpoiler,
  NO_SEASON,
  orderSeasons,
  seasonLabel,
  seasonMark,
} from './episodeLabels';
import { markMenuItems } from './episodeMarks';
import { SeasonRing, SeasonTick } from './SeasonMarks';
import { fetchSeasonFacts, type SeasonFacts } from './seasonFacts';
import type { TitleEpisode } from './titleEpisodes';

const EPISODE_PAGE_SIZE = 40;
const EPISODE_PAGE_PRELOAD_PX = 1600;
/** An episode picked in the ratings is scrolled to this distance from the top. */
const PICKED_ROW_TOP = 140;
/** If the add-on lacks the picked episode, the section is scrolled to this distance from the top. */
const SECTION_TOP = 72;

/** An episode picked in the ratings. Each new object scrolls the page once. */
export interface PickedEpisode {
  season: number;
  episode: number;
}

interface EpisodesSectionProps {
  title: ShownTitle;
  /** Replaces missing stills. */
  heroUri: string | undefined;
  picked: PickedEpisode | null;
  /** The page's scroll view. */
  scroller: unknown;
  onPickSeason: (season: number) => void;
}

/**
 * Memoized by hand, since the React Compiler doesn't memoize elements in a loop. When an episode changes, only its own
 * row renders again.
 */
const Row = memo(EpisodeListRow);

function seasonTabs({ episodes: { seasons }, progress, season: current, now }: ShownTitle): SeasonTab[] {
  const out = new Set(airedEpisodes([...seasons.values()].flat(), now));
  return orderSeasons([...seasons.keys()]).map((season) => {
    const { kind, percent } = seasonMark(
      (seasons.get(season) ?? []).map((episode) => ({
        watched: progress.isWatched(episode),
        unaired: !out.has(episode),
      })),
    );
    const tab = { season, label: seasonLabel(season) };
    const on = season === current;
    if (kind === 'none') return tab;
    if (kind === 'done') return { ...tab, mark: <SeasonTick on={on} />, markText: t('Watched') };
    return {
      ...tab,
      mark: <SeasonRing percent={percent} on={on} />,
      markText: t('{percent} % watched', { percent: String(percent) }),
    };
  });
}

/** Props of an episode's row that don't depend on the profile. */
function rowInfo(
  { meta, now }: ShownTitle,
  { video, episode }: TitleEpisode,
  season?: SeasonFacts | null,
  heroUri?: string,
) {
  const info = season?.get(episode);
  const released = video.released ?? info?.airDate;
  const still = getStillSources(video.thumbnail, heroUri, EPISODE_THUMB_WIDTH, PixelRatio.get());
  return {
    title: episodeDisplayTitle(video),
    stillUri: still.uri,
    stillFallback: still.fallbackUri,
    runtime: episodeRuntimeLabel(info?.runtime),
    rating: episodeRatingLabel(info?.rating, info?.votes),
    date: episodeDateLabel(released, now),
    unaired: !hasAired({ released }, now),
    scheduled: isScheduledVideo(metaProtocol(meta).hasScheduledVideos, video.released, now),
  };
}

interface EpisodePageProps extends Pick<EpisodeListRowProps, 'onPress' | 'onLongPress'> {
  title: ShownTitle;
  /** Index of the first episode to render. Like `lastStarted` and `pickedIndex`, it counts within the season. */
  start: number;
  lastStarted: number;
  pickedIndex: number;
  pickedRow: Ref<ComponentRef<typeof View>>;
  facts: SeasonFacts | null | undefined;
  heroUri: string | undefined;
}

function EpisodePage({
  title,
  start,
  lastStarted,
  pickedIndex,
  pickedRow,
  facts: info,
  heroUri,
  onPress,
  onLongPress,
}: EpisodePageProps) {
  const { episodes, season, progress, trackingId, isMapping } = title;
  const blursSpoilers = useSettings(({ settings }) => settings.blurUnwatchedEpisodes);
  const listed = episodes.seasons.get(season) ?? [];
  return listed.slice(start, start + EPISODE_PAGE_SIZE).map((episode, index) => {
    const { state, ...seen } = progress.viewStateOf(episode);
    // Episodes that can't be marked as watched aren't blurred, since they would stay blurred forever.
    const canBeWatched = episode.key !== undefined || isMapping;
    return (
      <View key={episode.episode} ref={start + index === pickedIndex ? pickedRow : undefined}>
        <Row
          {...rowInfo(title, episode, info, heroUri)}
          {...seen}
          ep={episode}
          blurred={blursSpoilers && canBeWatched && isSpoiler(state, start + index, lastStarted)}
          untracked={trackingId !== null && !episode.key}
          onPress={onPress}
          onLongPress={onLongPress}
        />
      </View>
    );
  });
}

export function EpisodesSection({ title, heroUri, picked, scroller, onPickSeason }: EpisodesSectionProps) {
  const { type, meta, trackingId, season, episodes, progress } = title;
  const navigation = useRootNavigation();
  const section = useRef<ComponentRef<typeof View>>(null);
  const pickedRow = useRef<ComponentRef<typeof View>>(null);
  const [markTarget, setMarkTarget] = useState<MarkTarget>();
  const [paged, setPaged] = useState({ season, count: EPISODE_PAGE_SIZE });
  if (paged.season !== season) setPaged({ season, count: EPISODE_PAGE_SIZE });
  const info = useLoaded(type === 'series' ? `${trackingId}:${season}` : null, () =>
    fetchSeasonFacts(parseNumber(meta.moviedb_id), trackingId, season),
  );

  const listed = episodes.seasons.get(season) ?? [];
  const pickedIndex = picked?.season === season ? listed.findIndex(({ episode }) => episode === picked.episode) : -1;
  // The list renders in steps of `EPISODE_PAGE_SIZE`. The picked episode's step is rendered completely, so that there
  // is enough content below to scroll it to the top.
  const count = Math.max(paged.count, Math.ceil((pickedIndex + 1) / EPISODE_PAGE_SIZE) * EPISODE_PAGE_SIZE);
  const pageStarts = Array.from({ length: count / EPISODE_PAGE_SIZE }, (_, page) => page * EPISODE_PAGE_SIZE);
  const lastStarted = listed.findLastIndex((episode) => progress.percentOf(episode) > 0);

  const pageOn = useEffectEvent((distanceToEnd: number) => {
    if (distanceToEnd > EPISODE_PAGE_PRELOAD_PX || count >= listed.length) return;
    setPaged({ season, count: count + EPISODE_PAGE_SIZE });
  });
  useEffect(() => (scroller ? onScrollEnd(scroller, (distance) => pageOn(distance)) : undefined), [scroller]);

  useEffect(() => {
    if (!picked) return;
    const row = pickedRow.current;
    scrollViewTo(scroller, row ?? section.current, row ? PICKED_ROW_TOP : SECTION_TOP);
  }, [picked, scroller]);

  const play = useStableCallback((episode: TitleEpisode) =>
    navigation.navigate('Streams', episodeLaunch(title, episode)),
  );
  const offerMarks = useStableCallback((episode: TitleEpisode) => {
    const items = markMenuItems(episodes, progress, episode);
    if (items.length === 0) return;
    haptic('medium');
    setMarkTarget({ episode, items, isOpen: true });
  });

  const hasSeasons = episodes.seasons.size > 1 || !episodes.seasons.has(NO_SEASON);
  const heading = hasSeasons ? t('Episodes') : t('Videos');
  return (
    <View ref={section}>
      <DetailsSectionTitle title={heading} />
      {hasSeasons && <SeasonStrip title={heading} tabs={seasonTabs(title)} current={season} onPick={onPickSeason} />}
      <View style={styles.rows}>
        {pageStarts.map((start) => (
          <ListChunk key={`${season}:${start}`} skipOffscreen={start < paged.count - 2 * EPISODE_PAGE_SIZE}>
            <EpisodePage
              title={title}
              start={start}
              facts={info}
              heroUri={heroUri}
              lastStarted={lastStarted}
              pickedIndex={pickedIndex}
              pickedRow={pickedRow}
              onPress={play}
              onLongPress={offerMarks}
            />
          </ListChunk>
        ))}
      </View>
      {markTarget && (
        <EpisodeMarkSheet
          title={title}
          target={markTarget}
          onClose={() => setMarkTarget({ ...markTarget, isOpen: false })}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ rows: { marginTop: 10 } });
