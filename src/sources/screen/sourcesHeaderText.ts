import type { AddonMeta } from '#/addons/addonTypes';
import { formatPlayerTime } from '#/core/values/times';
import { durationLong } from '#/i18n/durations';
import { t } from '#/i18n/messages';
import { parseAnimeRef } from '#/library/episodes/animeRefs';
import { episodeNumbersFromId } from '#/library/episodes/episodeIdMapping';
import { parseRuntimeMinutes, titleYear } from '#/library/items/yearAndRuntimeParsing';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { failedBefore, isResumeLaunch, resumesSavedSource } from '../streamsRoute';

/** Texts are empty if there is nothing to show. */
export interface HeaderTexts {
  title: string;
  episodeLine: string;
  metaLine: string;
  phoneMetaLine: string;
  synopsis: string;
  resumeText: string;
}

const line = (...parts: (string | number | false | undefined)[]) => parts.filter(Boolean).join(' · ');

function episodeLabel(
  { episodeId = '', ...route }: StreamsRouteParams,
  video: { season?: number; episode?: number } | undefined,
) {
  // Episodes in anime catalogues have no season, only a number.
  const absolute = parseAnimeRef(episodeId)?.episode;
  if (absolute !== undefined) return `E${absolute}`;
  const named = episodeNumbersFromId(episodeId);
  const season = video?.season ?? named?.season ?? route.season;
  const episode = video?.episode ?? named?.episode ?? route.episode;
  if (episode === undefined) return '';
  return season === undefined
    ? `E${episode}`
    : season === 0
      ? t('Special {episode}', { episode: String(episode) })
      : `S${season} E${episode}`;
}

/** Builds the header from the route and the title's cached metadata, without a request. */
export function sourcesHeaderTexts(params: StreamsRouteParams, meta: AddonMeta | undefined): HeaderTexts {
  const { episodeId, resumeTime = 0 } = params;
  const isFilm = params.type === 'movie';
  const video = meta?.videos?.find(({ id }) => id === episodeId);
  const label = isFilm ? '' : episodeLabel(params, video);
  const episodeTitle = (params.episodeTitle || video?.title || video?.name)?.trim();
  const year = titleYear(meta);
  const minutes = parseRuntimeMinutes(meta?.runtime);
  const runtime = minutes && durationLong(minutes);
  const genres = (meta?.genres ?? []).flatMap((genre) => String(genre).trim() || []).slice(0, 2);
  return {
    title: params.title || meta?.name || t('Sources'),
    episodeLine: isFilm
      ? line(year)
      : line(label, !(label && /^episode\s*\d+$/i.test(episodeTitle ?? '')) && episodeTitle),
    metaLine: line(runtime, !isFilm && year, genres.join(', ')),
    phoneMetaLine: line(isFilm ? '' : label || episodeTitle, runtime, year),
    synopsis: (!isFilm && episodeId ? video?.overview : meta?.description)?.trim() ?? '',
    resumeText: resumeTime >= 1 ? t('Resumes at {value}', { value: formatPlayerTime(resumeTime) }) : '',
  };
}

/** All prefixes of `text` that end with a sentence, shortest first. The last is the whole text. */
export function sentencePrefixes(text: string): string[] {
  const ends = [...text.matchAll(/[.!?]["')\]’”]*(?=\s)/g)].map((end) => end.index + end[0].length);
  return [...ends.map((end) => text.slice(0, end)), text];
}

function resumeStatusLine(params: StreamsRouteParams): string {
  const { type, resumeTime = 0 } = params;
  if (resumeTime < 1) return t('Resuming');
  const clock = formatPlayerTime(resumeTime);
  const hasNumbers = params.season !== undefined && params.episode !== undefined;
  const numbers = type === 'series' && (hasNumbers ? params : episodeNumbersFromId(params.episodeId));
  if (!numbers) return t('Resuming at {clock}', { clock });
  return t('Resuming S{season} E{episode} at {clock}', {
    season: String(numbers.season),
    episode: String(numbers.episode),
    clock,
  });
}

/** Text of the loading cover. */
export function streamsLoadingLabel(
  params: StreamsRouteParams,
  scanning: boolean,
): { label: string; showProgress: boolean } {
  if (!failedBefore(params) && (resumesSavedSource(params) || isResumeLaunch(params))) {
    return { label: resumeStatusLine(params), showProgress: false };
  }
  return { label: scanning ? t('Finding the best source') : t('Opening stream'), showProgress: scanning };
}
