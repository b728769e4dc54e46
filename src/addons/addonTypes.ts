/**
 * Add-on data in the app's types. Responses are checked on arrival (`sanitizeFields`), and fields that aren't listed
 * here are kept.
 */

export type AddonCapability = 'catalog' | 'meta' | 'stream' | 'subtitles';

/**
 * A resource's name, or an object that also limits the resource to some types or ids. Add-ons use the names catalog,
 * meta, stream, subtitles, addon_catalog, player and library.
 */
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
  /** Older forms of `extra`: the supported parameters, the required ones, and the options of "genre". */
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
  /** If absent or empty, the add-on counts as serving everything. */
  resources?: ManifestResource[];
  catalogs?: ManifestCatalog[];
  idPrefixes?: string[];
  behaviorHints?: { configurable?: boolean; configurationRequired?: boolean; [hint: string]: unknown };
  /** Set by Kinzo on default add-ons: their id in `DEFAULT_ADDON_SEEDS`. Part of the manifest, so that it is synced. */
  seededAs?: string;
  /** Set by Kinzo: ids that the add-on had before updates. Profiles' settings may still contain them. */
  earlierIds?: string[];
}

export interface InstalledAddon {
  /** Usually the manifest's id, but another one if that was already taken. */
  id: string;
  /** The URL that was used for installing. May contain the user's API key. */
  manifestUrl: string;
  manifest: AddonManifest;
  /** Whether the add-on is switched on for the whole account. Each profile can also switch it off for itself. */
  enabled: boolean;
  /** Add-ons are queried in this order, from 0. */
  sortOrder: number;
  /** ISO date. Missing on add-ons that came from the account. */
  installedAt?: string;
  disabledCapabilities?: string[];
}

/** How long a response may be cached, in seconds. Sent by the add-on, and not checked yet. */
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

export interface CatalogItem extends TitleFields {
  /** An IMDb id or the add-on's own. */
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
  /** The episode in IMDb's numbering, if the add-on sends it. */
  imdb_id?: string | undefined;
  imdbSeason?: number | undefined;
  imdbEpisode?: number | undefined;
}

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
  /** Shared by streams of the same release for different episodes. */
  bingeGroup?: string | undefined;
  filename?: string | undefined;
  /** Bytes. */
  videoSize?: number | undefined;
  audioSize?: number | undefined;
  videoHash?: string | undefined;
  proxyHeaders?: { request?: Record<string, string>; response?: Record<string, string> } | undefined;
  headers?: Record<string, string> | undefined;
}

export interface AddonStream {
  name?: string | undefined;
  title?: string | undefined;
  description?: string | undefined;
  url?: string | undefined;
  /** The id of a video on a video site. */
  ytId?: string | undefined;
  infoHash?: string | undefined;
  /** Index of the file in the torrent. */
  fileIdx?: number | undefined;
  /** Trackers and other peer sources of a torrent. */
  sources?: string[] | undefined;
  externalUrl?: string | undefined;
  filename?: string | undefined;
  /** Bytes. */
  size?: number | undefined;
  behaviorHints?: StreamHints | undefined;
  /** The add-on that sent the stream. */
  addonId?: string | undefined;
  addonName?: string | undefined;
  addonLogo?: string | null | undefined;
  /** Names of the film, or of the series and the episode, that the stream was found for. */
  foundFor?: readonly string[] | undefined;
  /** Id of the film or episode that the stream was found for. */
  foundForId?: string | undefined;
}

/** A parameter of catalogue requests, such as "genre". */
export interface CatalogExtra {
  name: string;
  isRequired: boolean;
  /** Allowed values. Empty if any value is allowed. */
  options: string[];
}

export interface AddonCatalogEntry {
  addonId: string;
  /** The add-on's `earlierIds`. */
  earlierIds: string[];
  addonName: string;
  baseUrl: string;
  catalog: ManifestCatalog;
  extras: CatalogExtra[];
}

/** A catalogue that the app can show as a row. */
export interface CatalogRow {
  key: string;
  /** Keys that the row had before the add-on's id changed. */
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
