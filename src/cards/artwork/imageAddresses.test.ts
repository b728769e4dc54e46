import { expect, test } from 'vitest';
import {
  getBackgroundUrl,
  getImdbId,
  getLogoUrl,
  getPosterSources,
  getStillSources,
  metahubPosterUrl,
  normalizeRemoteImageUrl,
  type TitleWithImages,
} from './imageAddresses';
import {
  ARTWORK_BASE_URL,
  EPISODE_ART_BASE_URL,
  IMDB_IMAGE_BASE_URL,
  KITSU_IMAGE_BASE_URL,
  POSTER_PROXY_BASE_URL,
  SIMKL_POSTER_BASE_URL,
  TMDB_IMAGE_BASE_URL,
} from './imageHosts';

const ID = 'tt1234567';
const artwork = metahubPosterUrl(ID);
const simkl = `${SIMKL_POSTER_BASE_URL}/posters/12/34ab_m.webp`;
const imdb = `${IMDB_IMAGE_BASE_URL}/images/M/x.jpg`;
const tmdb = (size: string) => `${TMDB_IMAGE_BASE_URL}/t/p/${size}/file.jpg`;
const kitsu = `${KITSU_IMAGE_BASE_URL}/anime/poster_images/42/medium.jpg`;

test.each<[string, TitleWithImages, (string | undefined)[]]>([
  ['an id alone', { id: ID }, [artwork]],
  ['an id with an episode', { id: `${ID}:1:2` }, [artwork]],
  ["an add-on's own poster", { id: ID, poster: ' http://own.org/a.jpg ' }, ['https://own.org/a.jpg', artwork]],
  [
    'a live channel',
    { id: 'own:1', poster: 'http://own.org/a.jpg' },
    ['https://own.org/a.jpg', 'http://own.org/a.jpg'],
  ],
  ['the small artwork', { poster: `${ARTWORK_BASE_URL}/poster/small/${ID}/img?x` }, [artwork]],
  ['the artwork of another id', { id: ID, poster: metahubPosterUrl('tt7654321') }, [artwork]],
  ['a large TMDB poster', { imdb_id: ID, poster: tmdb('original') }, [artwork, tmdb('w500')]],
  ['a wrapped Simkl poster', { poster: `${POSTER_PROXY_BASE_URL}/?url=${simkl}&w=300` }, [simkl]],
  ['an IMDb picture', { imdbId: ID, poster: imdb }, [artwork, imdb]],
  ['too short an id', { id: 'tt12345' }, []],
  ["too short an id and a tracker's poster", { id: 'tt12345', simklPoster: simkl }, [simkl]],
  ['a Kitsu id', { id: 'kitsu:42:3', poster: '', simklPoster: simkl }, [kitsu, simkl]],
  ['a Kitsu id beside an IMDb id', { id: 'kitsu:42', imdbId: ID }, [artwork]],
  ['nothing', { id: 7, poster: null }, []],
])('posters for %s', (_, title, [uri, fallbackUri]) => {
  expect(getPosterSources(title)).toEqual({ uri, fallbackUri });
});

test.each([
  ['http://192.168.1.5/a', 'https://192.168.1.5/a'],
  ['http://192.168.1.5:7000/a', 'http://192.168.1.5:7000/a'],
  ['http://own.org:8443/a', 'https://own.org:8443/a'],
  ['http://user:1@own.org/a', 'https://user:1@own.org/a'],
  ['HTTP://localhost.evil.org/a', 'https://localhost.evil.org/a'],
  ['http://localhost:80/a', 'http://localhost:80/a'],
  ['http://10.0.2.2', 'http://10.0.2.2'],
  ['http://[::1]/a', 'http://[::1]/a'],
  ['data:image/png,x', 'data:image/png,x'],
  ['', undefined],
  [null, undefined],
])('%s is loaded from %s', (given, loaded) => {
  expect(normalizeRemoteImageUrl(given)).toBe(loaded);
});

test("a title's background and logo: its own, else by IMDb id, else the poster as background", () => {
  const background = `${ARTWORK_BASE_URL}/background/medium/${ID}/img`;
  expect(getBackgroundUrl({ background: 'http://a.org/b', backdrop: 'c' })).toBe('https://a.org/b');
  expect(getBackgroundUrl({ background: null, backdrop: 'c' })).toBe('c');
  expect(getBackgroundUrl({ background: '', backdrop: 'c', id: ID })).toBe(background);
  expect(getBackgroundUrl({ id: 'own:1', poster: 'https://a.org/p' })).toBe('https://a.org/p');
  expect(getLogoUrl({ logo: 'http://a.org/l', id: ID })).toBe('https://a.org/l');
  expect(getLogoUrl({ id: ID })).toBe(`${ARTWORK_BASE_URL}/logo/medium/${ID}/img`);
  expect(getLogoUrl({ id: 'own:1' })).toBeUndefined();
  expect(getImdbId({ imdbId: 'x', id: `${ID}:1:2` })).toBe(`${ID}:1:2`);
});

test.each([
  [111, 3, 'w300', 'w300'],
  [334, 1, 'w780', 'w780'],
  [859, 1, 'w1280', 'w780'],
])('stills %i units wide at a ratio of %i', (width, ratio, ofTmdb, ofEpisode) => {
  const still = `${EPISODE_ART_BASE_URL}/${ID}/1/1`;
  expect(getStillSources(`${still}/w780.jpg`, tmdb('original'), width, ratio)).toEqual({
    uri: `${still}/${ofEpisode}.jpg`,
    fallbackUri: tmdb(ofTmdb),
  });
  expect(getStillSources(tmdb('w500'), tmdb('w500'), width, ratio)).toEqual({ uri: tmdb('w500') });
});
