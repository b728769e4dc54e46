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
  name?: string;
  extra?: ManifestExtra[];
  /** Older forms of `extra`: the supported parameters, the required ones, and the options of "genre". */
  extraSupported?: string[];
  extraRequired?: string[];
  genres?: string[];
}

export interface AddonManifest {
  id: string;
  version?: string;
  name?: string;
  description?: string;
  logo?: string;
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
  type?: string;
  poster?: string;
  /** "poster", "square" or "landscape"; anything else is a "poster". */
  posterShape?: string;
  background?: string;
  logo?: string;
  description?: string;
  /** "2014", "2014–2019" or "2014–". */
  releaseInfo?: string;
  year?: string | number;
  /** ISO. */
  released?: string;
  /** "1h 30min", "90 min" and the like. */
  runtime?: string;
  /** A decimal number as text. */
  imdbRating?: string;
  genres?: string[];
  /** Older form of `genres`. */
  genre?: string[];
  links?: TitleLink[];
  imdb_id?: string;
  behaviorHints?: { [hint: string]: unknown };
}

export interface CatalogItem extends TitleFields {
  /** An IMDb id or the add-on's own. */
  id: string;
  name?: string;
  imdbId?: string;
}

/** An episode, or any other video of a title. */
export interface AddonVideo {
  id: string;
  title?: string;
  name?: string;
  season?: number;
  episode?: number;
  episodeNumber?: number;
  /** ISO. */
  released?: string;
  thumbnail?: string;
  still?: string;
  overview?: string;
  /** The episode in IMDb's numbering, if the add-on sends it. */
  imdb_id?: string;
  imdbSeason?: number;
  imdbEpisode?: number;
}

export interface AddonMeta extends TitleFields {
  id: string;
  name: string;
  status?: string;
  director?: string[];
  writer?: string[];
  cast?: string[];
  country?: string;
  language?: string;
  awards?: string;
  trailers?: { source?: string; type?: string }[];
  moviedb_id?: string | number;
  tvdb_id?: string | number;
  original_name?: string;
  original_title?: string;
  originalTitle?: string;
  videos?: AddonVideo[];
}

export interface StreamHints {
  countryWhitelist?: string[];
  /** Shared by streams of the same release for different episodes. */
  bingeGroup?: string;
  filename?: string;
  /** Bytes. */
  videoSize?: number;
  audioSize?: number;
  videoHash?: string;
  proxyHeaders?: { request?: Record<string, string>; response?: Record<string, string> };
  headers?: Record<string, string>;
}

export interface AddonStream {
  name?: string;
  title?: string;
  description?: string;
  url?: string;
  /** The id of a video on a video site. */
  ytId?: string;
  infoHash?: string;
  /** Index of the file in the torrent. */
  fileIdx?: number;
  /** Trackers and other peer sources of a torrent. */
  sources?: string[];
  externalUrl?: string;
  filename?: string;
  /** Bytes. */
  size?: number;
  behaviorHints?: StreamHints;
  /** The add-on that sent the stream. */
  addonId?: string;
  addonName?: string;
  addonLogo?: string | null;
  /** Names of the film, or of the series and the episode, that the stream was found for. */
  foundFor?: readonly string[];
  /** Id of the film or episode that the stream was found for. */
  foundForId?: string;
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
