import { CINEMETA_BASE_URL } from '#/core/constants';
import { launchSetting } from '#/platform/launch';
import type { InstalledAddon, ManifestCatalog, ManifestExtra } from '../addonTypes';

export type AddonSeed = Pick<InstalledAddon, 'id' | 'manifestUrl' | 'manifest' | 'enabled'>;

const SUBTITLES_BASE_URL = launchSetting('SUBTITLES_BASE_URL') ?? 'https://opensubtitles-v3.strem.io';

const FILM_GENRES = [
  'Action',
  'Adventure',
  'Animation',
  'Biography',
  'Comedy',
  'Crime',
  'Documentary',
  'Drama',
  'Family',
  'Fantasy',
  'History',
  'Horror',
  'Mystery',
  'Romance',
  'Sci-Fi',
  'Sport',
  'Thriller',
  'War',
  'Western',
];
const SERIES_GENRES = [...FILM_GENRES, 'Reality-TV', 'Talk-Show', 'Game-Show'];

/** The newest year first. */
const years = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, at) => String(last - at));

const search: ManifestExtra = { name: 'search' };
const skip: ManifestExtra = { name: 'skip' };
const genre = (options: string[]): ManifestExtra => ({ name: 'genre', options });
const year = (first: number, last: number): ManifestExtra => ({
  name: 'genre',
  isRequired: true,
  options: years(first, last),
});
const required = (name: string): ManifestExtra => ({ name, isRequired: true });

/** The public metadata add-on's catalogues at the time of writing, used until its manifest is fetched. */
const CATALOGS: readonly [type: string, id: string, name: string, extra: ManifestExtra[], supported: string[]][] = [
  ['movie', 'top', 'Popular', [genre(FILM_GENRES), search, skip], ['search', 'genre', 'skip']],
  ['series', 'top', 'Popular', [genre(SERIES_GENRES), search, skip], ['search', 'genre', 'skip']],
  ['movie', 'year', 'New', [year(1920, 2026), skip], ['genre', 'skip']],
  ['series', 'year', 'New', [year(1960, 2026), skip], ['genre', 'skip']],
  ['movie', 'imdbRating', 'Featured', [genre(FILM_GENRES), skip], ['genre', 'skip']],
  ['series', 'imdbRating', 'Featured', [genre(SERIES_GENRES), skip], ['genre', 'skip']],
  ['series', 'last-videos', 'Last videos', [required('lastVideosIds')], ['lastVideosIds']],
  ['series', 'calendar-videos', 'Calendar videos', [required('calendarVideosIds')], ['calendarVideosIds']],
];

const catalogs = CATALOGS.map(
  ([type, id, name, extra, extraSupported]): ManifestCatalog => ({
    type,
    id,
    name,
    extra,
    extraSupported,
    extraRequired: extra.filter(({ isRequired }) => isRequired).map((one) => one.name),
  }),
);

/** The add-ons that every new user has, for titles and subtitles. */
export const DEFAULT_ADDON_SEEDS: readonly AddonSeed[] = [
  {
    id: 'com.linvo.cinemeta',
    manifestUrl: `${CINEMETA_BASE_URL}/manifest.json`,
    manifest: {
      id: 'com.linvo.cinemeta',
      seededAs: 'com.linvo.cinemeta',
      version: '3.0.0',
      name: 'Cinemeta',
      description: 'Metadata and discovery provider for movies and series.',
      logo: launchSetting('CINEMETA_LOGO_URL'),
      // The launch settings can replace the public add-on with another one, which may have streams as well.
      resources: launchSetting('CINEMETA_RESOURCES')?.split(' ') ?? ['catalog', 'meta'],
      types: ['movie', 'series'],
      catalogs,
    },
    enabled: true,
  },
  {
    id: 'org.stremio.opensubtitlesv3',
    manifestUrl: `${SUBTITLES_BASE_URL}/manifest.json`,
    manifest: {
      id: 'org.stremio.opensubtitlesv3',
      seededAs: 'org.stremio.opensubtitlesv3',
      version: '1.0.0',
      name: 'OpenSubtitles V3',
      description: 'Subtitle search for movies and series via OpenSubtitles.',
      logo: launchSetting('SUBTITLES_LOGO_URL'),
      resources: ['subtitles'],
      types: ['movie', 'series'],
      catalogs: [],
    },
    enabled: true,
  },
];

/**
 * The metadata add-on from the launch settings, if its manifest has to be fetched. Undefined for the public add-on and
 * the one in `samples`, since `CATALOGS` lists their catalogues.
 */
export const UNFETCHED_SEED =
  launchSetting('CINEMETA_BASE_URL') && !launchSetting('CINEMETA_RESOURCES') ? DEFAULT_ADDON_SEEDS[0] : undefined;

/**
 * Returns the seed that a default add-on was installed from, or undefined for any other add-on. Lists of earlier
 * versions have no `seededAs`, so there an add-on is recognized by the seed's id and description.
 */
export const seedOf = ({ id, manifest }: InstalledAddon): AddonSeed | undefined =>
  DEFAULT_ADDON_SEEDS.find(
    (seed) => manifest.seededAs === seed.id || (id === seed.id && manifest.description === seed.manifest.description),
  );

/**
 * Gives a default add-on the URL from the current launch settings, which may have changed since it was installed. Uses
 * the manifest that was fetched from this URL, if any. Add-ons whose URL the user chose stay unchanged.
 */
export function withCurrentUrl(addon: InstalledAddon, fetched: AddonSeed | null): InstalledAddon {
  const seed = seedOf(addon);
  if (!seed) return addon;
  const { id, manifestUrl } = seed;
  if (fetched?.manifestUrl === manifestUrl) return { ...addon, id, manifestUrl, manifest: fetched.manifest };
  return addon.manifestUrl === manifestUrl ? addon : { ...addon, id, manifestUrl, manifest: seed.manifest };
}
