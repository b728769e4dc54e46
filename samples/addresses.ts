import type { Title } from './library/library';

/** Paths of the simulated services, keyed by the setting that contains the service's URL. */
const SERVICE_PATHS = {
  CINEMETA_BASE_URL: '/cinemeta',
  SUBTITLES_BASE_URL: '/subtitles',
  ARTWORK_BASE_URL: '/artwork',
  EPISODE_ART_BASE_URL: '/episode-art',
  KITSU_IMAGE_BASE_URL: '/kitsu',
  TMDB_IMAGE_BASE_URL: '/tmdb',
  SIMKL_POSTER_BASE_URL: '/simkl',
  POSTER_PROXY_BASE_URL: '/poster-proxy',
  IMDB_IMAGE_BASE_URL: '/imdb',
  VIDEO_SITE_IMAGE_BASE_URL: '/video-site',
  VIDEO_SITE_BASE_URL: '/video-site',
  INTRODB_BASE_URL: '/introdb',
  ANISKIP_BASE_URL: '/aniskip',
} as const;

/** Resources of the simulated metadata add-on. Unlike the public one, it has streams. */
export const CINEMETA_RESOURCES = ['catalog', 'meta', 'stream'];

export function settingsFor(address: string): Record<string, string> {
  return {
    ...Object.fromEntries(Object.entries(SERVICE_PATHS).map(([name, path]) => [name, address + path])),
    CINEMETA_LOGO_URL: `${address}/logos/cinemeta.svg`,
    SUBTITLES_LOGO_URL: `${address}/logos/subtitles.svg`,
    CINEMETA_RESOURCES: CINEMETA_RESOURCES.join(' '),
  };
}

export function pictureAddresses(origin: string, id: string) {
  return {
    poster: `${origin}/artwork/poster/medium/${id}/img`,
    background: `${origin}/artwork/background/medium/${id}/img`,
    logo: `${origin}/artwork/logo/medium/${id}/img`,
  };
}

export function stillAddress(origin: string, title: Title, still: number): string {
  return `${origin}/episode-art/${title.id}/${still}/w780.jpg`;
}
