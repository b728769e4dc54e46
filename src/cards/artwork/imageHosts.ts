import { launchSetting } from '#/platform/launch';

// Public image services. A launch setting can replace each of them.

/** Posters, backgrounds and logos by IMDb id. */
export const ARTWORK_BASE_URL = launchSetting('ARTWORK_BASE_URL') ?? 'https://images.metahub.space';
export const EPISODE_ART_BASE_URL = launchSetting('EPISODE_ART_BASE_URL') ?? 'https://episodes.metahub.space';
export const KITSU_IMAGE_BASE_URL = launchSetting('KITSU_IMAGE_BASE_URL') ?? 'https://media.kitsu.app';
export const TMDB_IMAGE_BASE_URL = launchSetting('TMDB_IMAGE_BASE_URL') ?? 'https://image.tmdb.org';
export const SIMKL_POSTER_BASE_URL = launchSetting('SIMKL_POSTER_BASE_URL') ?? 'https://simkl.in';
/** An image proxy. Some add-ons load Simkl's posters through it. */
export const POSTER_PROXY_BASE_URL = launchSetting('POSTER_PROXY_BASE_URL') ?? 'https://wsrv.nl';
export const IMDB_IMAGE_BASE_URL = launchSetting('IMDB_IMAGE_BASE_URL') ?? 'https://m.media-amazon.com';
/** Trailer thumbnails. */
export const VIDEO_SITE_IMAGE_BASE_URL = launchSetting('VIDEO_SITE_IMAGE_BASE_URL') ?? 'https://i.ytimg.com';
