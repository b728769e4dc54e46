/*
 * Runs the metadata routes against a small local server that delivers the sample library. The
 * backend is called in-process through `app.request`, and it fetches its titles from that server
 * over HTTP. Expected values come from the test's own copy of the library, so they follow the
 * samples when these change. `look` sends a request and unpacks the status and the JSON envelope
 * for the tests.
 */
import { Hono } from 'hono';
import { afterAll, expect, test } from 'vitest';
import { libraryResponse } from '../../samples/libraryResponse';
import { serve } from '../../server/serve';
import { createBackend } from '../backend';

/**
 * Read anew on each request, so a test can make the running sample server fail and recover.
 */
let areSamplesUp = true;
const samples = await serve(
  new Hono().get('/library.json', (context) =>
    areSamplesUp ? context.json(libraryResponse('http://samples', Date.now())) : context.text('', 500),
  ),
  0,
);
const { app } = createBackend({ sendMail: () => {}, samplesUrl: samples.address });
afterAll(() => samples.server.close());

const { titles } = libraryResponse('http://samples', Date.now());
/**
 * The samples must contain a film, a running series and an anime with a Kitsu ID. Without one of
 * them, the tests that read its fields break.
 */
const film = titles.find(({ type }) => type === 'movie')!;
const running = titles.find(({ status }) => status === 'Returning Series')!;
const anime = titles.find(({ kitsuId }) => kitsuId !== undefined)!;
/**
 * The day in UTC, in the same YYYY-MM-DD form as the dates in the responses.
 */
const today = new Date().toISOString().slice(0, 10);

/**
 * Giving a body turns the request into a POST; without one it is a GET.
 */
async function look(path: string, body?: object) {
  const response = await app.request(path, { method: body ? 'POST' : 'GET', body: body ? JSON.stringify(body) : null });
  const { success, data } = (await response.json()) as { success: boolean; data: unknown };
  return { status: response.status, success, data };
}

test('while the samples are down, a look-up fails instead of returning nothing', async () => {
  areSamplesUp = false;
  expect(await look(`/metadata/art/${film.id}`)).toMatchObject({ status: 503, success: false });
  areSamplesUp = true;
  // The same look-up now succeeds, which shows that the earlier failure isn't remembered.
  expect(await look(`/metadata/art/${film.id}`)).toMatchObject({ status: 200, data: { year: film.year } });
});

// Each row holds a name, a path, an optional body and the expected data. Objects are matched in
// part, so a row lists just the fields it is about. The extra fields of a response, or an entry
// for the unknown 'tt0', wouldn't fail it.
test.each<[string, string, object | undefined, unknown]>([
  ['a rating', '/metadata/enrich', { ids: [film.id, 'tt0'] }, { [film.id]: { tmdb: { value: film.rating } } }],
  ['the id of an anime episode', `/metadata/resolve-id/series/kitsu:${anime.kitsuId}`, undefined, { imdbId: anime.id }],
  ['an IMDb id as it is', '/metadata/resolve-id/movie/tt5', undefined, { imdbId: 'tt5' }],
  ['no id for a strange one', '/metadata/resolve-id/movie/kitsu:1', undefined, { imdbId: null }],
  ['the film behind an id', `/metadata/tmdb/find/${film.id}`, undefined, { movie_results: [{ id: film.tmdbId }] }],
  [
    'a poster without text',
    `/metadata/tmdb/movie/${film.tmdbId}/images`,
    undefined,
    { posters: [{ iso_639_1: null }] },
  ],
  ['an unknown title', '/metadata/details-extra/movie/tt5', undefined, null],
])('look-ups give %s', async (_what, path, body, data) => {
  const response = await look(path, body);
  expect(response).toMatchObject({ status: 200, success: true });
  // `toMatchObject` accepts no null, so this case needs its own check.
  if (data === null) expect(response.data).toBeNull();
  else expect(response.data).toMatchObject(data as object);
});

test('a running series has its last and next episode on either side of today', async () => {
  const { data } = await look(`/metadata/details-extra/series/${running.id}`);
  const { lastAired, nextEpisode } = data as { lastAired: string; nextEpisode: { airDate: string } };
  expect(data).toMatchObject({ running: true });
  // Dates in this form sort as text. Both comparisons allow today itself, as an episode may have
  // aired this morning or be due tonight.
  expect(lastAired <= today && nextEpisode.airDate >= today).toBe(true);
});

test("a title's cast links to person pages, which link back to the title", async () => {
  const { data: cast } = await look(`/metadata/cast/movie/${film.id}`);
  // If the cast were empty, the path would end in "undefined" and the look-up would fail.
  const { data: person } = await look(`/metadata/person/${(cast as { id: number }[])[0]?.id}`);
  expect((person as { credits: { imdbId: string }[] }).credits.map(({ imdbId }) => imdbId)).toContain(film.id);
  expect((await look('/metadata/person/1')).status).toBe(404);
});

test("an anime catalogue's episodes map to seasons without a gap", async () => {
  const { data } = await look(`/metadata/episode-map/kitsu:${anime.kitsuId}`);
  const { status, episodes } = data as { status: string; episodes: number[][] };
  expect(status).toBe('mapped');
  // The numbers must run 1, 2, 3 and so on, whatever the seasons are.
  expect(episodes.map(([number]) => number)).toEqual(episodes.map((_, index) => index + 1));
  // An entry is [number, season, episode], so dropping its first item leaves the place of the
  // library's last episode.
  expect(episodes.at(-1)?.slice(1)).toEqual([anime.episodes.at(-1)?.season, anime.episodes.at(-1)?.episode]);
});
