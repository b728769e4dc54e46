/*
 * Answers look-ups about titles and people from the library that `getTitles` delivers. A handler
 * typically validates its input, finds the title with `findById`, and hands it to a function of
 * `titleInfo` that shapes the answer. Most unknown titles yield null or an empty result with
 * status 200, so that clients can treat them as having nothing to show; an unknown person gives
 * 404. The routes under `/tmdb` imitate the field names of TMDB's own responses.
 */
import { Hono } from 'hono';
import * as v from 'valibot';
import type { Clock } from '../clock';
import { readBody, Text } from '../http/body';
import { httpError } from '../http/httpError';
import { parseCount } from '../http/query';
import { respond } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import {
  art,
  castOf,
  detailsExtra,
  enrichment,
  episodeMap,
  episodeRatings,
  personPage,
  preview,
  seasonInfo,
} from './titleInfo';
import type { GetTitles, KnownTitle, KnownTitles } from './titles';

/**
 * Anchored at both ends, so "tt5:1:2" isn't taken for a plain title ID.
 */
const IMDB_ID = /^tt\d+$/;

/**
 * A missing or null list counts as empty instead of failing validation.
 */
const Enrich = v.object({ ids: v.nullish(v.array(v.string()), []) });
const ResolveImdb = v.object({ items: v.nullish(v.array(v.object({ id: Text, type: Text })), []) });

/** Finds a title by its ID in any catalogue: "tt1", "kitsu:7", "kitsu:7:12", "tmdb:5". */
function findById({ titles }: KnownTitles, id: string): KnownTitle | undefined {
  // Anything after the second part is dropped: "kitsu:7:12" gives "kitsu" and "7", so an episode's
  // ID finds its series. "tt1" has no second part and is compared as a whole.
  const [catalogue, number] = id.split(':');
  if (number === undefined) return titles.find((title) => title.id === catalogue);
  return titles.find(
    (title) =>
      (catalogue === 'kitsu' && String(title.kitsuId) === number) ||
      (catalogue === 'tmdb' && String(title.tmdbId) === number),
  );
}

/** Look-ups of films, series and people. All but one are open to guests. */
export function metadataRoutes(getTitles: GetTitles, clock: Clock, requireAccount: RequireAccount) {
  const routes = new Hono<SignedInEnv>();

  routes.post('/enrich', async (context) => {
    const metadata = await getTitles();
    // IDs beyond the first 50 are ignored without an error. The answer is keyed by ID, so unknown
    // ones are simply absent and repeated ones appear once.
    const ids = (await readBody(context, Enrich)).ids.slice(0, 50);
    const found = metadata.titles.filter(({ id }) => ids.includes(id));
    return respond(context, Object.fromEntries(found.map((title) => [title.id, enrichment(title, metadata)])));
  });

  routes.post('/resolve-imdb', requireAccount, async (context) => {
    const metadata = await getTitles();
    const items = (await readBody(context, ResolveImdb)).items.slice(0, 100);
    // Unlike `/enrich`, this gives one result per item in the order sent, including those that
    // can't be resolved.
    const results = items.map(({ type, id }) => {
      // Judged by its form alone: "tt5" is returned as it is, even if the library has no such
      // title.
      if (IMDB_ID.test(id)) return { id, type, status: 'imdb', imdbId: id };
      const imdbId = findById(metadata, id)?.id;
      return imdbId ? { id, type, status: 'resolved', imdbId } : { id, type, status: 'unresolvable', imdbId: null };
    });
    return respond(context, { results });
  });

  routes.get('/resolve-id/:kind/:id', async (context) => {
    const id = context.req.param('id');
    const hint = context.req.query('imdbHint') ?? '';
    // The ID in the path takes precedence over the hint. If either is an IMDb ID, the titles
    // aren't loaded at all, so the answer doesn't depend on their source being available.
    const givenImdbId = [id, hint].find((one) => IMDB_ID.test(one));
    return respond(context, { imdbId: givenImdbId ?? findById(await getTitles(), id)?.id ?? null });
  });

  routes.get('/episode-map/:id', async (context) => {
    const id = context.req.param('id');
    // Only Kitsu numbers its episodes in a way that needs mapping here. Other IDs are reported as
    // unmapped without loading the titles.
    const title = id.startsWith('kitsu:') ? findById(await getTitles(), id) : undefined;
    return respond(context, title ? episodeMap(title) : { status: 'unmapped' });
  });

  routes.get('/art/:imdbId', async (context) => {
    // Despite the parameter's name, `findById` also accepts "kitsu:" and "tmdb:" IDs here.
    const title = findById(await getTitles(), context.req.param('imdbId'));
    return respond(context, title ? art(title) : null);
  });

  routes.get('/person/:personId', async (context) => {
    // Text that isn't a count is looked up as person 0, so it ends in the same 404 as an unknown
    // number unless the library has such a person.
    const person = personPage(parseCount(context.req.param('personId')) ?? 0, await getTitles());
    if (!person) throw httpError(404, 'personNotFound');
    return respond(context, person);
  });

  routes.get('/cast/:type/:imdbId', async (context) => {
    const metadata = await getTitles();
    // `:type` is part of the path but isn't compared with the title's type.
    const title = findById(metadata, context.req.param('imdbId'));
    return respond(context, title ? castOf(title, metadata) : []);
  });

  routes.get('/details-extra/:type/:imdbId', async (context) => {
    const metadata = await getTitles();
    const title = findById(metadata, context.req.param('imdbId'));
    return respond(context, title ? detailsExtra(title, metadata, clock.now()) : null);
  });

  routes.get('/series/:imdbId/episode-ratings', async (context) => {
    const title = findById(await getTitles(), context.req.param('imdbId'));
    return respond(context, title ? episodeRatings(title) : { seasons: [] });
  });

  routes.get('/tmdb/find/:imdbId', async (context) => {
    const title = findById(await getTitles(), context.req.param('imdbId'));
    // At most one of the two lists gets an entry: a film fills `movie_results`, a series
    // `tv_results`, and an unknown title neither.
    const of = (type: string) => (title?.type === type ? [{ id: title.tmdbId }] : []);
    return respond(context, { movie_results: of('movie'), tv_results: of('series') });
  });
  routes.get('/tmdb/:kind/:tmdbId/images', async (context) => {
    const title = findById(await getTitles(), `tmdb:${context.req.param('tmdbId')}`);
    // Built before it is known whether there is a title, hence the `?.`. The null language marks a
    // poster without text; the votes are fixed values.
    const poster = { file_path: title?.portraitPath, iso_639_1: null, vote_count: 12, vote_average: 7 };
    return respond(context, { posters: title ? [poster] : [] });
  });
  routes.get('/tmdb/tv/:tmdbId/season/:season', async (context) => {
    const title = findById(await getTitles(), `tmdb:${context.req.param('tmdbId')}`);
    // An unreadable season becomes -1, which matches no season, because 0 is a number that can be
    // asked for.
    return respond(context, seasonInfo(title, parseCount(context.req.param('season')) ?? -1));
  });

  // Registered last, since its first segment matches any word and Hono tries routes in the order
  // of registration.
  routes.get('/:type/:imdbId/similar', async (context) => {
    const { titles } = await getTitles();
    const similar = titles.find(({ id }) => id === context.req.param('imdbId'))?.similar ?? [];
    // Keeps the order of the `similar` list and leaves out IDs that the library doesn't contain.
    return respond(context, similar.flatMap((id) => titles.filter((title) => title.id === id)).map(preview));
  });

  return routes;
}
