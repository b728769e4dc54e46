import { Hono } from 'hono';
import * as v from 'valibot';
import { type Accounts, publicAccount } from '../accounts/accounts';
import { type Clock, clientTime, parseTime } from '../clock';
import { checked, readBody } from '../http/body';
import { httpError } from '../http/httpError';
import { parseCount } from '../http/query';
import { respond } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import type { Viewings } from '../insights/viewings';
import type { ProfileOfRequest } from '../profiles/profileOfRequest';
import type { Dismissals } from './dismissals';
import type { History } from './history';
import { exportFormats } from './historyExport';
import type { Library } from './library';
import {
  Dated,
  EpisodeMarks,
  HistoryRemoval,
  HistorySave,
  NowPlaying,
  TitleId,
  WatchedChange,
  WatchlistChange,
} from './syncBodies';

/** Maximum body size: enough to mark a series with thousands of episodes at once. */
const MARKS_BYTES = 1024 * 1024;

interface UserServices {
  clock: Clock;
  accounts: Accounts;
  profileOf: ProfileOfRequest;
  library: Library;
  history: History;
  dismissals: Dismissals;
  viewings: Viewings;
  requireAccount: RequireAccount;
}

/** Routes for single changes to a profile's library and history. */
export function userRoutes(services: UserServices) {
  const { clock, accounts, profileOf, library, history, dismissals, viewings, requireAccount } = services;
  const routes = new Hono<SignedInEnv>();
  routes.use(requireAccount);

  routes.get('/profile', (context) => respond(context, publicAccount(accounts.get(context.var.caller.accountId))));

  // Always empty: the app reads this list, but has no way to add to it.
  routes.get('/library/calendar-hidden', (context) => {
    profileOf(context);
    return respond(context, { imdbIds: [] });
  });
  // The app sends a removal again until it succeeds or gets this error.
  routes.use('/library/:imdbId/*', async ({ req }, next) => {
    if (!v.is(TitleId, req.param('imdbId'))) throw httpError(404, 'itemNotInLibrary');
    await next();
  });
  routes.delete('/library/:imdbId', async (context) => {
    const madeAt = parseTime((await readBody(context, Dated)).clientUpdatedAt);
    library.remove(context.var.caller, profileOf(context), context.req.param('imdbId'), madeAt);
    return respond(context);
  });
  routes.patch('/library/:imdbId/watchlist', async (context) => {
    const { value, clientUpdatedAt } = await readBody(context, WatchlistChange);
    const { caller } = context.var;
    const profileId = profileOf(context);
    const imdbId = context.req.param('imdbId');
    if (!library.get(profileId, imdbId)) throw httpError(404, 'itemNotInLibrary');
    library.setMark(caller, profileId, imdbId, 'watchlist', value, parseTime(clientUpdatedAt));
    return respond(context);
  });
  routes.patch('/library/:imdbId/watched', async (context) => {
    const { watched, mediaType, clientUpdatedAt } = await readBody(context, WatchedChange);
    const { caller } = context.var;
    const profileId = profileOf(context);
    const imdbId = context.req.param('imdbId');
    library.setMark(caller, profileId, imdbId, 'watched', watched, parseTime(clientUpdatedAt));
    const madeAt = clientTime(clock, clientUpdatedAt);
    if (!watched && mediaType === 'movie') history.unwatchMovie(caller, profileId, imdbId, madeAt);
    return respond(context);
  });

  routes.post('/history', async (context) => {
    const body = await readBody(context, HistorySave);
    const outcome = history.save(context.var.caller, profileOf(context, body.profileId), body);
    if ('ignoredReason' in outcome) {
      const { ignoredReason, row } = outcome;
      return context.json({ success: true, ignored: true, applied: false, ignoredReason, data: row ?? null });
    }
    return context.json({ success: true, applied: true, data: outcome.row });
  });
  // The app reports what a profile is playing. The backend has no use for it.
  routes.post('/history/playing', async (context) => {
    profileOf(context, (await readBody(context, NowPlaying)).profileId);
    return respond(context);
  });
  routes.post('/history/mark', async (context) => {
    const body = await readBody(context, EpisodeMarks, MARKS_BYTES);
    history.mark(context.var.caller, profileOf(context), body, clientTime(clock, body.clientUpdatedAt));
    return respond(context);
  });
  routes.get('/history/export', (context) => {
    const name = context.req.query('format') ?? '';
    const format = Object.hasOwn(exportFormats, name) && exportFormats[name];
    if (!format) throw httpError(400, 'unsupportedExportFormatUseCsvJson');
    const profileId = profileOf(context);
    const text = format.write({ library: library.list(profileId), history: history.list(profileId) });
    return context.body(text, 200, { 'Content-Type': format.type });
  });
  routes.delete('/history', async (context) => {
    const madeAt = clientTime(clock, (await readBody(context, Dated)).clientUpdatedAt);
    const profileId = profileOf(context);
    history.clear(context.var.caller, profileId, madeAt);
    viewings.clear(profileId);
    return respond(context);
  });
  // An empty ID must not delete the whole history.
  routes.delete('/history/', () => {
    throw httpError(400, 'invalidImdbId');
  });
  routes.delete('/history/:imdbId', async (context) => {
    const { season, episode } = context.req.query();
    const { clientUpdatedAt, isMark } = await readBody(context, HistoryRemoval);
    history.delete(context.var.caller, profileOf(context), {
      imdbId: checked(TitleId, context.req.param('imdbId')),
      season: parseCount(season),
      episode: parseCount(episode),
      isMark,
      at: clientTime(clock, clientUpdatedAt),
    });
    return respond(context);
  });

  routes.get('/continue-watching/dismissals', (context) =>
    respond(context, { dismissals: dismissals.list(profileOf(context)) }),
  );

  return routes;
}
