/**
 * What add-ons tell, as the app reads it. Whatever else they send travels with each record unchanged. Wrong types are
 * sorted out where an answer comes in, so these hold from there on.
 */

export type AddonCapability = 'catalog' | 'meta' | 'stream' | 'subtitles';

/** "stream", or the same limited to some types. Names met: catalog, meta, stream, subtitles, addon_catalog, player, library. */
type ManifestResource = string | { name?: string; types?: string[]; idPrefixes?: string[] };

export interface ManifestExtra {
  name: string;
  isRequired?: boolean;
  options?: string[];
}

export interface ManifestCatalog {
  type: string;
  id: string;
  name?: string | undefined;
  extra?: ManifestExtra[];
  /** Older forms of `extra`: names, names that are required, and the choices of "genre". */
  extraSupported?: string[];
  extraRequired?: string[];
  genres?: string[];
}

export interface AddonManifest {
  id: string;
  version?: string | undefined;
  name?: string | undefined;
  description?: string | undefined;
  logo?: string | undefined;
  types?: string[];
  /** Absent or empty: it serves everything. */
  resources?: ManifestResource[];
  catalogs?: ManifestCatalog[];
  idPrefixes?: string[];
  behaviorHints?: { configurable?: boolean; configurationRequired?: boolean; [hint: string]: unknown };
  /** Kinzo's own note, kept here since it must travel through the account: the default add-on that this one is. */
  seededAs?: string;
  /** Kinzo's own as well: the ids that it was installed by before. Profiles may have switched it off by one of these. */
  earlierIds?: string[];
}

export interface InstalledAddon {
  /** As a rule the manifest's id. */
  id: string;
  /** Exactly as it was installed. It may hold the user's own key. */
  manifestUrl: string;
  manifest: AddonManifest;
  /** For the whole account; each profile has switches of its own beside it. */
  enabled: boolean;
  /** 0 is asked first. */
  sortOrder: number;
  /** ISO. Add-ons that came from the account have none. */
  installedAt?: string;
  disabledCapabilities?: string[];
}

/** Seconds, as the add-on sent them. */
export interface CacheHints {
  cacheMaxAge?: unknown;
  staleRevalidate?: unknown;
  staleError?: unknown;
}

export interface TitleLink {
  name?: string;
  category?: string;
  url?: string;
}

interface TitleFields {
  /** "movie", "series" or any other type that add-ons invent. */
  type?: string | undefined;
  poster?: string | undefined;
  /** "poster", "square" or "landscape"; anything else is a "poster". */
  posterShape?: string | undefined;
  background?: string | undefined;
  logo?: string | undefined;
  description?: string | undefined;
  /** "2014", "2014–2019" or "2014–". */
  releaseInfo?: string | undefined;
  year?: string | number | undefined;
  /** ISO. */
  released?: string | undefined;
  /** "1h 30min", "90 min" and the like. */
  runtime?: string | undefined;
  /** A decimal number as text. */
  imdbRating?: string | undefined;
  genres?: string[] | undefined;
  /** Older form of `genres`. */
  genre?: string[] | undefined;
  links?: TitleLink[] | undefined;
  imdb_id?: string | undefined;
  behaviorHints?: { [hint: string]: unknown } | undefined;
}

/** One title of a catalogue. */
export interface CatalogItem extends TitleFields {
  /** An IMDb id, or one of the add-on's own kind. */
  id: string;
  name?: string | undefined;
  imdbId?: string | undefined;
}

/** An episode, or any other video of a title. */
export interface AddonVideo {
  id: string;
  title?: string | undefined;
  name?: string | undefined;
  season?: number | undefined;
  episode?: number | undefined;
  episodeNumber?: number | undefined;
  /** ISO. */
  released?: string | undefined;
  thumbnail?: string | undefined;
  still?: string | undefined;
  overview?: string | undefined;
  /** The same episode in IMDb's numbering, where an add-on tells it. */
  imdb_id?: string | undefined;
  imdbSeason?: number | undefined;
  imdbEpisode?: number | undefined;
}

/** All that an add-on knows about a title. */
export interface AddonMeta extends TitleFields {
  id: string;
  name: string;
  status?: string | undefined;
  director?: string[] | undefined;
  writer?: string[] | undefined;
  cast?: string[] | undefined;
  country?: string | undefined;
  language?: string | undefined;
  awards?: string | undefined;
  trailers?: { source?: string; type?: string }[] | undefined;
  moviedb_id?: string | number | undefined;
  tvdb_id?: string | number | undefined;
  original_name?: string | undefined;
  original_title?: string | undefined;
  originalTitle?: string | undefined;
  videos?: AddonVideo[] | undefined;
}

export interface StreamHints {
  countryWhitelist?: string[] | undefined;
  /** The same for the streams of other episodes that are released alike. */
  bingeGroup?: string | undefined;
  filename?: string | undefined;
  /** Bytes. */
  videoSize?: number | undefined;
  audioSize?: number | undefined;
  videoHash?: string | undefined;
  proxyHeaders?: { request?: Record<string, string>; response?: Record<string, string> } | undefined;
  headers?: Record<string, string> | undefined;
}

/** One source for a film or an episode. */
export interface AddonStream {
  name?: string | undefined;
  title?: string | undefined;
  description?: string | undefined;
  url?: string | undefined;
  /** The id of a video on a video site. */
  ytId?: string | undefined;
  infoHash?: string | undefined;
  /** The torrent's file. */
  fileIdx?: number | undefined;
  /** Trackers and other peer sources of a torrent. */
  sources?: string[] | undefined;
  /** To be opened outside the app. */
  externalUrl?: string | undefined;
  filename?: string | undefined;
  /** Bytes. */
  size?: number | undefined;
  behaviorHints?: StreamHints | undefined;
  /** Who answered with it. */
  addonId?: string | undefined;
  addonName?: string | undefined;
  addonLogo?: string | null | undefined;
  /** The names of the film, or of the series and the episode, that it is a source of. */
  foundFor?: readonly string[] | undefined;
}

/** One extra that a catalogue takes. */
export interface CatalogExtra {
  name: string;
  isRequired: boolean;
  /** The allowed values; empty when free. */
  options: string[];
}

/** One catalogue of one add-on. */
export interface AddonCatalogEntry {
  addonId: string;
  /** Under which other ids it was known. */
  earlierIds: string[];
  addonName: string;
  baseUrl: string;
  catalog: ManifestCatalog;
  extras: CatalogExtra[];
}

/** A catalogue that the app can show as a row. */
export interface CatalogRow {
  key: string;
  /** From before its add-on changed its id. */
  earlierKeys: string[];
  addonId: string;
  addonName: string;
  baseUrl: string;
  type: string;
  catalogId: string;
  title: string;
  extras: CatalogExtra[];
  genreOptions: string[];
  supportsGenre: boolean;
  supportsSearch: boolean;
  supportsSkip: boolean;
  requiredExtras: string[];
}
