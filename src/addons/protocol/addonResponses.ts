import { isRecord } from '#/core/values/records';
import type { AddonMeta, AddonStream, AddonVideo, CatalogItem, StreamHints } from '../addonTypes';
import {
  type FieldSanitizer,
  list,
  number,
  recordOf,
  recordsOf,
  sanitizeFields,
  strictText,
  text,
  textOrNumber,
  texts,
} from '../sanitizeFields';
import { metaList } from '../titles/metaLists';

/** An array of names, or a comma-separated text. */
const names: FieldSanitizer = (value) =>
  Array.isArray(value) ? texts(value) : text(value) ? metaList(value) : undefined;

/** Some add-ons send a decimal comma, as in "7,8". */
const rating: FieldSanitizer = (value) => (text(value) as string | undefined)?.replace(',', '.');

/** The compiler requires every field of the type, so that no screen reads one unchecked. */
type SanitizersOf<Shape> = Readonly<Record<keyof Shape, FieldSanitizer>>;

const ITEM_FIELDS: SanitizersOf<CatalogItem> = {
  id: text,
  type: text,
  name: text,
  poster: strictText,
  posterShape: text,
  background: strictText,
  logo: strictText,
  description: text,
  releaseInfo: text,
  year: textOrNumber,
  released: text,
  runtime: text,
  imdbRating: rating,
  imdb_id: text,
  imdbId: text,
  genre: names,
  genres: names,
  links: recordsOf({ name: text, category: text, url: strictText }),
  behaviorHints: recordOf({}),
};

const META_FIELDS: SanitizersOf<AddonMeta> = {
  ...ITEM_FIELDS,
  status: text,
  director: names,
  writer: names,
  cast: names,
  country: text,
  language: text,
  awards: text,
  trailers: recordsOf({ source: text, type: text }),
  moviedb_id: textOrNumber,
  tvdb_id: textOrNumber,
  original_name: text,
  original_title: text,
  originalTitle: text,
  videos: recordsOf({
    id: text,
    title: text,
    name: text,
    season: number,
    episode: number,
    episodeNumber: number,
    released: text,
    thumbnail: strictText,
    still: strictText,
    overview: text,
    imdb_id: text,
    imdbSeason: number,
    imdbEpisode: number,
  } satisfies SanitizersOf<AddonVideo>),
};

const headers = recordOf({});

/** Far more than a row shows. Longer texts would slow down parsing, and take up space in the watch history. */
const MAX_STREAM_TEXT = 2000;
const streamText: FieldSanitizer = (value) => (text(value) as string | undefined)?.slice(0, MAX_STREAM_TEXT);

/** Add-ons must not open the device's own files. */
const streamUrl: FieldSanitizer = (value) =>
  typeof value === 'string' && !/^\s*file:/i.test(value) ? value.trim() : undefined;

/** For fields that only the app itself may set, such as the mark of streams from the user's media servers. */
const ownField: FieldSanitizer = () => undefined;

const STREAM_FIELDS: SanitizersOf<AddonStream & { mediaServer: unknown }> = {
  name: streamText,
  title: streamText,
  description: streamText,
  url: streamUrl,
  ytId: strictText,
  infoHash: strictText,
  fileIdx: number,
  sources: list,
  externalUrl: strictText,
  filename: streamText,
  size: number,
  behaviorHints: recordOf({
    countryWhitelist: list,
    bingeGroup: streamText,
    filename: streamText,
    videoSize: number,
    audioSize: number,
    videoHash: strictText,
    proxyHeaders: recordOf({ request: headers, response: headers }),
    headers,
  } satisfies SanitizersOf<StreamHints>),
  addonId: ownField,
  addonName: ownField,
  addonLogo: ownField,
  foundFor: ownField,
  foundForId: ownField,
  mediaServer: ownField,
};

export const readItems = (entries: readonly unknown[]): CatalogItem[] =>
  entries.filter(isRecord).map((entry) => sanitizeFields(entry, ITEM_FIELDS));

/** Returns null if the id or the name is missing. */
export function readMeta(value: unknown): AddonMeta | null {
  if (!isRecord(value)) return null;
  const meta = sanitizeFields<AddonMeta>(value, META_FIELDS);
  return meta.id && meta.name ? meta : null;
}

export const readStreams = (entries: readonly unknown[]): AddonStream[] =>
  entries.filter(isRecord).map((entry) => sanitizeFields(entry, STREAM_FIELDS));
