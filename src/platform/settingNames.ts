/**
 * Settings that can be passed to the app as environment variables when Kinzo is started. Most are URLs of external
 * services, which default to the local or the public service.
 */
export const SETTING_NAMES = [
  'API_BASE_URL',
  // Set if a backend was started together with Kinzo.
  'OWN_BACKEND_URL',
  'PRODUCTION_API_BASE_URL',
  'FORGOT_PASSWORD_URL',
  'CINEMETA_BASE_URL',
  'CINEMETA_LOGO_URL',
  'CINEMETA_RESOURCES',
  'SUBTITLES_BASE_URL',
  'SUBTITLES_LOGO_URL',
  'ARTWORK_BASE_URL',
  'EPISODE_ART_BASE_URL',
  'KITSU_IMAGE_BASE_URL',
  'TMDB_IMAGE_BASE_URL',
  'SIMKL_POSTER_BASE_URL',
  'POSTER_PROXY_BASE_URL',
  'IMDB_IMAGE_BASE_URL',
  'VIDEO_SITE_IMAGE_BASE_URL',
  'VIDEO_SITE_BASE_URL',
  'INTRODB_BASE_URL',
  'ANISKIP_BASE_URL',
  'SIMKL_WEB_URL',
  'PINDLE_WEB_URL',
  'COMMUNITY_DISCORD_URL',
  'COMMUNITY_REDDIT_URL',
  'WEBSITE_URL',
  'DOWNLOAD_PAGE_URL',
  'UPDATE_HOST',
  'SHARE_ORIGIN',
] as const;

export type SettingName = (typeof SETTING_NAMES)[number];
