import { artworkBackgroundUrl, getImdbId, getPosterSources } from '#/cards/artwork/imageAddresses';
import { mediaCardSize } from '#/cards/rows/mediaCardSize';
import { clamp, parseNumber } from '#/core/values/numbers';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';
import { libraryCardTitle } from '#/library/episodes/seriesEpisodeCache';
import type { CardSize } from '#/ui/layout/cardShape';
import type { ResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { progressSubline } from '../cardText';

/** A title in progress. Trackers' titles have `runtimeSeconds`, if known, and 0 as `duration` and `currentTime`. */
export interface ContinueEntry extends ContinueWatchingItem {
  runtimeSeconds?: number;
}

export interface ContinueCardData {
  title: string;
  isNextUp: boolean;
  displaySeason: number | undefined;
  displayEpisode: number | undefined;
  /** Percent. */
  progress: number;
  /** "42m left" or "37% watched". */
  subline: string | null;
  posterUri: string | undefined;
  posterFallbackUri: string | undefined;
  imdbId: string | undefined;
  backdropUri: string | undefined;
}

function sublineOf({ duration, currentTime, progress, runtimeSeconds }: ContinueEntry): string | null {
  const rowDuration = parseNumber(duration) ?? 0;
  const info =
    rowDuration > 0 ? { runtimeSeconds: rowDuration, positionSeconds: parseNumber(currentTime) } : { runtimeSeconds };
  return progressSubline({ ...info, progress: parseNumber(progress) });
}

export function continueCardData(entry: ContinueEntry): ContinueCardData {
  const isNextUp = !!entry.isNextUp;
  const { uri, fallbackUri } = getPosterSources(entry);
  const imdbId = getImdbId(entry);
  return {
    title: entry.title?.trim() || libraryCardTitle(entry.imdbId),
    isNextUp,
    displaySeason: isNextUp ? entry.nextSeason : entry.season,
    displayEpisode: isNextUp ? entry.nextEpisode : entry.episode,
    progress: isNextUp ? 0 : clamp(parseNumber(entry.progress) ?? 0, 0, 100),
    subline: isNextUp ? null : sublineOf(entry),
    posterUri: uri,
    posterFallbackUri: fallbackUri,
    imdbId,
    backdropUri: imdbId && artworkBackgroundUrl(imdbId),
  };
}

export type ContinueLayout = 'default' | 'horizontal-poster' | 'horizontal-backdrop';

/** Size of the poster in the `horizontal-poster` layout. */
export const SIDE_POSTER = { width: 80, height: 116 } as const;

export function continueCardSize(layout: ContinueLayout, screen: ResponsiveLayout): CardSize {
  const { width, isTablet } = screen;
  if (layout === 'horizontal-poster') {
    return { width: Math.round(isTablet ? Math.min(0.34 * width, 360) : 0.72 * width), height: SIDE_POSTER.height };
  }
  if (layout === 'horizontal-backdrop') {
    const card = Math.round(isTablet ? Math.min(0.31 * width, 340) : 0.62 * width);
    return { width: card, height: Math.round(0.56 * card) };
  }
  const card = Math.round(isTablet ? mediaCardSize(screen, 'poster').width : 0.3 * width);
  return { width: card, height: Math.round(1.5 * card) };
}
