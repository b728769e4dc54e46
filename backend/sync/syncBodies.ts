import * as v from 'valibot';
import type { historyWriteBody } from '../../src/library/history/historyWireBodies';
import { AnyObject, Count, JsonText, Text } from '../http/body';

const OptionalText = v.nullish(v.string());
const OptionalNumber = v.nullish(v.pipe(v.number(), v.finite()));
const Flag = v.optional(v.boolean());
const MAX_ID_LENGTH = 20;

export const TitleId = v.pipe(Text, v.nonEmpty('invalidImdbId'), v.maxLength(MAX_ID_LENGTH, 'invalidImdbId'));

/** `clientUpdatedAt`: when the device made the change. */
export const Dated = v.object({ clientUpdatedAt: OptionalText });
/** `isMark`: removes only the watched mark, and keeps what was played. */
export const HistoryRemoval = v.object({ ...Dated.entries, isMark: Flag });

/** Fields that are not listed are stored as sent. */
const LibraryTitle = v.looseObject({
  imdbId: v.pipe(v.string(), v.nonEmpty(), v.maxLength(MAX_ID_LENGTH)),
  type: v.picklist(['movie', 'series']),
  title: Text,
  year: OptionalNumber,
  userRating: OptionalNumber,
  addedAt: Text,
  updatedAt: v.optional(v.string()),
  isInLibrary: Flag,
  watchlist: Flag,
  isFavorite: Flag,
  watched: Flag,
  /** When each mark, such as `watchlist`, was changed. Without this field, all marks count as changed. */
  changed: v.optional(v.record(v.string(), v.string())),
});
export type LibraryTitle = v.InferOutput<typeof LibraryTitle>;

export const LibraryPush = v.object({
  profileId: Text,
  library: v.pipe(v.optional(v.array(LibraryTitle), []), v.maxLength(1000)),
});
export const WatchlistChange = v.object({ ...Dated.entries, value: v.boolean() });
export const WatchedChange = v.object({ ...Dated.entries, watched: v.boolean(), mediaType: Text });

/** All that the app sends of a title, except what triggered the save. */
type HistoryField = Exclude<keyof ReturnType<typeof historyWriteBody>, 'updateSource'>;
export const HistorySave = v.object({
  profileId: Text,
  imdbId: TitleId,
  mediaType: v.pipe(Text, v.picklist(['movie', 'series'], 'mediatypeMustBeMovieOrSeries')),
  season: v.nullish(Count),
  episode: v.nullish(Count),
  title: Text,
  poster: Text,
  episodeTitle: Text,
  currentTime: OptionalNumber,
  progressSeconds: OptionalNumber,
  durationSeconds: OptionalNumber,
  clientUpdatedAt: Text,
  nextEp: OptionalNumber,
  nextSeas: OptionalNumber,
  isSeriesFinale: v.nullish(v.boolean()),
  animeRef: v.nullish(
    v.object({ ns: v.picklist(['kitsu', 'mal', 'anilist', 'anidb']), id: v.string(), episode: Count }),
  ),
  subtitleId: OptionalText,
  subtitleOffset: OptionalNumber,
  audioTrackId: OptionalText,
  /** Marked as watched without being played. */
  isMark: Flag,
} satisfies Record<HistoryField, v.GenericSchema>);
export type HistorySave = v.InferOutput<typeof HistorySave>;

export const NowPlaying = v.object({ profileId: Text });

export const EpisodeMarks = v.object({
  ...HistoryRemoval.entries,
  imdbId: TitleId,
  watched: v.boolean(),
  episodes: v.pipe(
    v.optional(v.array(v.object({ season: Count, episode: Count, runtimeSeconds: OptionalNumber })), []),
    v.nonEmpty('itemsMustBeANonEmpty'),
  ),
  title: Text,
  poster: Text,
});
export type EpisodeMarks = v.InferOutput<typeof EpisodeMarks>;

export const SettingsPush = v.object({
  profileId: Text,
  settings: AnyObject,
  /** Names of the settings that the device changed. */
  changed: v.optional(v.array(v.string())),
});
export type SettingsPush = v.InferOutput<typeof SettingsPush>;

const SentAddon = v.object({
  id: v.pipe(v.string(), v.nonEmpty()),
  manifestUrl: Text,
  manifest: v.nullish(v.union([JsonText, AnyObject]), null),
  enabled: v.nullish(v.boolean(), true),
  sortOrder: OptionalNumber,
  disabledCapabilities: v.nullish(v.array(v.string()), []),
});
export type SentAddon = v.InferOutput<typeof SentAddon>;

/** `readAt`: the `serverTime` of the response from which the device has read the list. Older apps omit it. */
export const AddonList = v.object({ addons: v.optional(v.array(SentAddon), []), readAt: OptionalText });
