/*
 * Answers lookups of openings and credits, in seconds, for the sample films. The times are
 * computed from a film's length and the constants that also place its subtitles, so the two agree:
 * a film of 600 seconds has its credits from 588 to 600.
 */
import { Hono } from 'hono';
import { playable } from './library/playables';
import { CREDITS_SECONDS, TITLE_SECONDS } from './subtitles/narration';

/** Simulates IntroDB, which has the times of openings and credits. */
export function introDb(): Hono {
  const app = new Hono();
  app.get('/segments', (context) => {
    const { imdb_id: id, season, episode, is_movie: isMovie } = context.req.query();
    const film = playable(isMovie === 'true' ? `${id}` : `${id}:${season}:${episode}`, Date.now());
    if (!film) return context.json({ error: 'Not found' }, 404);
    const outro = { start_sec: film.seconds - CREDITS_SECONDS, end_sec: film.seconds };
    // Only episodes have an opening. A film gets its credits alone.
    return context.json(film.episode ? { intro: { start_sec: 1, end_sec: TITLE_SECONDS }, outro } : { outro });
  });
  return app;
}

/** Simulates AniSkip, which has only anime, and identifies an episode by its number, without a season. */
export function aniSkip(): Hono {
  const app = new Hono();
  app.get('/v2/skip-times/imdb/:id/:episode', (context) => {
    // The request has no season, so the lookup is always in season 1.
    const film = playable(`${context.req.param('id')}:1:${context.req.param('episode')}`, Date.now());
    // A known film without a Kitsu id gets the same 404 as an unknown one.
    if (!film?.title.kitsuId) return context.json({ found: false, results: [] }, 404);
    const results = [
      { skipType: 'op', interval: { startTime: 1, endTime: TITLE_SECONDS } },
      { skipType: 'ed', interval: { startTime: film.seconds - CREDITS_SECONDS, endTime: film.seconds } },
    ];
    return context.json({ found: true, results });
  });
  return app;
}
