import type { AddonMeta } from '#/addons/addonTypes';
import { detailsTypeLabel, isMovieOrSeriesType } from '#/addons/titles/titleTypes';
import { parseNumber } from '#/core/values/numbers';
import { t } from '#/i18n/messages';
import { hasSeasonAndEpisode } from '#/library/episodes/episodeHelpers';
import type { LibraryItem } from '#/library/items/libraryItem';
import { parseRuntimeMinutes, titleYear } from '#/library/items/yearAndRuntimeParsing';
import type { DetailsExtra } from '../about/detailsExtra';
import { factLine } from '../about/factFormats';
import type { ShownTitle } from './titleLaunch';

/** Returns the texts of the pills below the hero, without duplicates. */
export function infoPills(type: string, meta: AddonMeta, extra: DetailsExtra | null, seasonCount: number): string[] {
  const { runtime, genres = [] } = meta;
  const year = meta.year || meta.releaseInfo;
  const texts = isMovieOrSeriesType(type)
    ? factLine({ type, extra, year, runtimeMinutes: parseRuntimeMinutes(runtime), seasonCount, genres }).map(
        ({ text }) => text,
      )
    : [meta.year?.toString(), detailsTypeLabel(type), !meta.year && meta.releaseInfo, runtime, ...genres.slice(0, 3)];
  return [...new Set(texts.filter((text): text is string => Boolean(text)))];
}

export function creditsOf(
  type: string,
  meta: AddonMeta,
  extra: DetailsExtra | null,
): { label: string; names: string }[] {
  const { director, writer } = meta;
  const credits =
    type === 'series'
      ? [{ label: t('Created by'), people: [extra?.creators, writer, director].find((people) => people?.length) }]
      : [
          { label: t('Directed by'), people: director },
          { label: t('Writer'), people: writer },
        ];
  return credits.flatMap(({ label, people }) =>
    people?.length ? [{ label, names: people.slice(0, 2).join(', ') }] : [],
  );
}

export function libraryEntryOf(
  { type, meta, trackingId, historyTitle }: ShownTitle,
  addedAt: string,
): LibraryItem | null {
  if (!trackingId) return null;
  // An anime film's only video has no season.
  const isAnimeSeries = type === 'anime' && meta.videos?.some(hasSeasonAndEpisode);
  return {
    imdbId: trackingId,
    // Rows of other types, such as "anime", never leave the device.
    type: [meta.type, type].find(isMovieOrSeriesType) ?? (isAnimeSeries ? 'series' : type),
    title: historyTitle,
    year: titleYear(meta),
    poster: meta.poster,
    backdrop: meta.background,
    rating: parseNumber(Number.parseFloat(meta.imdbRating ?? '')),
    genres: meta.genres,
    runtime: parseRuntimeMinutes(meta.runtime),
    addedAt,
  };
}
