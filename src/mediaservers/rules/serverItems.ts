import { asRecord, type Fields, recordsIn } from '#/core/values/records';
import { parseTime } from '#/core/values/times';
import type { HistoryItem } from '#/library/history/historyItem';
import { isStartedHistoryItem, resumeSecondsFor } from '#/library/history/historyProgressRules';

const TEXT_FIELDS = [
  'Name',
  'Type',
  'Overview',
  'CollectionType',
  'SeriesId',
  'SeriesName',
  'SeriesPrimaryImageTag',
  'ParentBackdropItemId',
  'ParentThumbItemId',
  'ParentThumbImageTag',
] as const;
const NUMBER_FIELDS = [
  'ProductionYear',
  'ParentIndexNumber',
  'IndexNumber',
  'IndexNumberEnd',
  'RunTimeTicks',
  'CommunityRating',
] as const;

interface ServerUserData {
  Played?: boolean;
  PlaybackPositionTicks?: number;
  PlayedPercentage?: number;
  LastPlayedDate?: string;
}

/** A film, series, season, episode, collection or library, with the server's field names. */
export interface ServerItem
  extends Partial<Record<(typeof TEXT_FIELDS)[number], string>>,
    Partial<Record<(typeof NUMBER_FIELDS)[number], number>> {
  Id: string;
  ProviderIds?: Record<string, string>;
  /** Only set if requested. */
  Genres?: string[];
  /** Ids of the film's versions. Only set if requested. */
  fileIds?: string[];
  ImageTags?: Record<string, string>;
  BackdropImageTags?: string[];
  ParentBackdropImageTags?: string[];
  UserData?: ServerUserData;
}

/** Converts ids, which servers send as strings or numbers. Returns '' for anything else. */
export const serverText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

const ofType = (given: Fields, type: string, names: readonly string[]) =>
  Object.fromEntries(names.filter((name) => typeof given[name] === type).map((name) => [name, given[name]]));
const textsByName = (value: unknown) =>
  Object.fromEntries(Object.entries(asRecord(value)).map(([name, text]) => [name, serverText(text)]));
const textList = (value: unknown) => (Array.isArray(value) ? value.map(serverText).filter(Boolean) : []);

/** Returns null without an id. Leaves out fields of the wrong type. */
export function readServerItem(value: unknown): ServerItem | null {
  const given = asRecord(value);
  const Id = serverText(given.Id);
  if (!Id) return null;
  const userData = asRecord(given.UserData);
  return {
    ...ofType(given, 'string', TEXT_FIELDS),
    ...ofType(given, 'number', NUMBER_FIELDS),
    Id,
    ProviderIds: textsByName(given.ProviderIds),
    ...(Array.isArray(given.Genres) && { Genres: textList(given.Genres) }),
    ...(Array.isArray(given.MediaSources) && {
      fileIds: recordsIn(given.MediaSources).map(({ Id }) => serverText(Id)),
    }),
    ImageTags: textsByName(given.ImageTags),
    BackdropImageTags: textList(given.BackdropImageTags),
    ParentBackdropImageTags: textList(given.ParentBackdropImageTags),
    UserData: {
      ...ofType(userData, 'boolean', ['Played']),
      ...ofType(userData, 'number', ['PlaybackPositionTicks', 'PlayedPercentage']),
      ...ofType(userData, 'string', ['LastPlayedDate']),
    },
  };
}

export const readServerItems = (response: unknown): ServerItem[] =>
  recordsIn(asRecord(response).Items).flatMap((item) => readServerItem(item) ?? []);

export const PROVIDERS = ['imdb', 'tvdb', 'tmdb'] as const;
type Provider = (typeof PROVIDERS)[number];

/** Ignores letter case, since servers write the providers' names differently. */
export function providerId(item: ServerItem, provider: Provider): string | null {
  const found = Object.entries(item.ProviderIds ?? {}).find(
    ([name, id]) => name.toLowerCase() === provider && id.trim() !== '',
  );
  return found ? found[1].trim().toLowerCase() : null;
}

export const imdbOfServerItem = (item: ServerItem): string | null => providerId(item, 'imdb');

export interface TitleProviderIds {
  imdbId?: string;
  tvdbId?: string;
  tmdbId?: string;
  year?: number;
}

/**
 * Returns the ids of the items of this kind with one of the title's ids. With `yearCheck`, the year must match too,
 * except for IMDb ids.
 */
export function matchByIds(
  items: readonly ServerItem[],
  kind: 'Movie' | 'Series',
  query: TitleProviderIds & { yearCheck: boolean },
): string[] {
  const yearFits = ({ ProductionYear }: ServerItem) =>
    !query.yearCheck || !query.year || !ProductionYear || Math.abs(ProductionYear - query.year) <= 1;
  for (const provider of PROVIDERS) {
    const wanted = query[`${provider}Id`]?.trim().toLowerCase();
    const found = items.filter(
      (item) => item.Type === kind && providerId(item, provider) === wanted && (provider === 'imdb' || yearFits(item)),
    );
    if (found.length > 0) return found.map(({ Id }) => Id);
  }
  return [];
}

/** Also finds files that contain several episodes. */
export function matchEpisode(
  episodes: readonly ServerItem[],
  season: number | undefined,
  episode: number,
): string | null {
  const found = episodes.find(
    ({ ParentIndexNumber, IndexNumber, IndexNumberEnd }) =>
      ParentIndexNumber === season &&
      IndexNumber !== undefined &&
      IndexNumber <= episode &&
      episode <= (IndexNumberEnd ?? IndexNumber),
  );
  return found?.Id ?? null;
}

export function firstYear(value: unknown): number | null {
  const year = Number(/^\s*(\d{4})/.exec(serverText(value))?.[1]);
  return year > 1800 ? year : null;
}

const TICKS_PER_MS = 10_000;

export const msToTicks = (ms: number): number => Math.max(0, Math.floor(ms)) * TICKS_PER_MS;
export const ticksToMs = (ticks = 0): number => Math.floor(ticks / TICKS_PER_MS);

/**
 * Parses dates with up to seven decimal places. Without a time zone, they are in UTC. Returns NaN for invalid dates.
 */
export function parseServerDate(text = ''): number {
  const match = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(?:\.(\d+))?(?:Z|([+-]\d\d):?(\d\d))?$/.exec(text.trim());
  if (!match) return Number.NaN;
  const [, time, fraction = '', hours, minutes] = match;
  return Date.parse(`${time}.${fraction.padEnd(3, '0').slice(0, 3)}${hours ? `${hours}:${minutes}` : 'Z'}`);
}

/** When this device last played the item, or 0. Opening it for a moment doesn't count. */
const playedHereAt = (local: HistoryItem | null | undefined): number =>
  (local && isStartedHistoryItem(local) && parseTime(local.watchedAt)) || 0;

/**
 * The server's resume position, or null if this device played the item later. Jellyfin 12 keeps the watched mark of a
 * film that was started again.
 */
export function serverResumeSeconds(userData: ServerUserData | undefined, local?: HistoryItem | null): number | null {
  const ms = ticksToMs(userData?.PlaybackPositionTicks);
  const playedAt = parseServerDate(userData?.LastPlayedDate);
  if (ms <= 0 || Number.isNaN(playedAt)) return null;
  return playedHereAt(local) >= playedAt ? null : Math.floor(ms / 1000);
}

/**
 * Returns an item's latest resume position, from the server or from this device's history, since the user may have
 * continued it from another source or in the server's own player. 0 means the start.
 */
export function newerPositionSeconds(userData: ServerUserData | undefined, local: HistoryItem | undefined): number {
  const onServer = ticksToMs(userData?.PlaybackPositionTicks) / 1000;
  const isServerNewer = parseServerDate(userData?.LastPlayedDate) > (parseTime(local?.watchedAt) ?? 0);
  const isOnlyOnServer = onServer > 0 && playedHereAt(local) === 0;
  return isServerNewer || isOnlyOnServer ? onServer : (resumeSecondsFor(local) ?? 0);
}

/** Returns the version of a film that was last left half-way, unless `film` itself was played later. */
export function lastPlayedVersion(film: ServerItem, versions: readonly ServerItem[]): ServerItem {
  const playedAt = ({ UserData }: ServerItem) => parseServerDate(UserData?.LastPlayedDate) || 0;
  return versions
    .filter(({ UserData }) => UserData?.PlaybackPositionTicks)
    .reduce((last, version) => (playedAt(version) >= playedAt(last) ? version : last), film);
}

export interface ServerArtRef {
  itemId: string;
  type: 'Thumb' | 'Backdrop' | 'Primary';
  index?: number;
  tag: string;
}

/** Images for a wide card, the best one first. */
export function serverArtChain(item: ServerItem): ServerArtRef[] {
  const art = (itemId: string | undefined, type: ServerArtRef['type'], tag: string | undefined): ServerArtRef[] =>
    itemId && tag ? [{ itemId, type, ...(type === 'Backdrop' && { index: 0 }), tag }] : [];
  const thumb = art(item.Id, 'Thumb', item.ImageTags?.Thumb);
  const primary = art(item.Id, 'Primary', item.ImageTags?.Primary);
  if (item.Type !== 'Episode') return [...thumb, ...art(item.Id, 'Backdrop', item.BackdropImageTags?.[0]), ...primary];
  return [
    ...(thumb.length > 0 ? thumb : primary),
    ...art(item.ParentBackdropItemId || item.SeriesId || item.Id, 'Backdrop', item.ParentBackdropImageTags?.[0]),
    ...art(item.ParentThumbItemId, 'Thumb', item.ParentThumbImageTag),
    ...art(item.SeriesId, 'Primary', item.SeriesPrimaryImageTag),
  ];
}

const MAX_OVERVIEW_LENGTH = 400;

/** Year, length and rating, and under them the overview. */
export function serverDetailsLine({ ProductionYear, RunTimeTicks, CommunityRating = 0, Overview }: ServerItem): string {
  const minutes = Math.round(ticksToMs(RunTimeTicks) / 60_000);
  const parts = [
    ProductionYear,
    minutes > 0 && (minutes >= 60 ? `${Math.floor(minutes / 60)}h ${minutes % 60}m` : `${minutes}m`),
    CommunityRating > 0 && CommunityRating.toFixed(1),
  ];
  const whole = Overview?.trim() ?? '';
  const overview = whole.length > MAX_OVERVIEW_LENGTH ? `${whole.slice(0, MAX_OVERVIEW_LENGTH).trimEnd()}…` : whole;
  return [parts.filter(Boolean).join(' · '), overview].filter(Boolean).join('\n\n');
}
