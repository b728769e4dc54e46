import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import { isoTime } from '../clock';
import { readBody, Text } from '../http/body';
import { respond } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import type { ProfileOfRequest } from '../profiles/profileOfRequest';
import type { Tracker } from './tracker';
import type { ListStatus, TrackerEntry } from './trackerAccount';
import { trackerSiteUrl } from './trackerSite';

const simklWords: Record<ListStatus, string> = {
  watching: 'watching',
  waiting: 'watching',
  planned: 'plantowatch',
  paused: 'hold',
  dropped: 'dropped',
  watched: 'completed',
};
const pindleWords: Record<ListStatus, string> = {
  watching: 'watching',
  waiting: 'waiting',
  planned: 'planning',
  paused: 'paused',
  dropped: 'dropped',
  watched: 'watched',
};

const Flag = v.optional(v.boolean());
const Title = v.object({ imdbId: Text });
const TrackerSettings = v.object({ importWatchedHistory: Flag, syncWatchlist: Flag });
const WatchlistChange = v.object({ items: v.optional(v.array(Title), []), remove: Flag });
const WatchedMark = v.object({ ...Title.entries, watched: Flag });

/** Routes for a profile's linked tracker account. The app never contacts the tracker directly. */
export function trackerRoutes(
  tracker: Tracker,
  profileOf: ProfileOfRequest,
  getOwnOrigin: (context: Context) => string,
  requireAccount: RequireAccount,
) {
  const isSimkl = tracker.kind.id === 'simkl';
  const routes = new Hono<SignedInEnv>();
  routes.use(requireAccount);
  const siteFor = (context: Context) => trackerSiteUrl(getOwnOrigin(context), tracker.kind.id);
  const timeOrNull = (at: number | null | undefined) => (typeof at === 'number' ? isoTime(at) : null);

  function item(entry: TrackerEntry, site: string) {
    const { shelf, trackerId, addedAt, ...rest } = entry;
    const common = { ...rest, watched: shelf === 'watched', linkback: `${site}title/${entry.imdbId}` };
    return isSimkl
      ? { ...common, simklStatus: simklWords[shelf], addedToWatchlistAt: addedAt, simklId: trackerId }
      : { ...common, status: pindleWords[shelf], addedAt, pindleId: trackerId };
  }

  async function status(context: Context<SignedInEnv>) {
    const profileId = profileOf(context);
    await tracker.keepUp(context.var.caller, profileId);
    const link = tracker.link(profileId);
    const entries = tracker.entries(profileId);
    const count = (type: string, isSeen: boolean) =>
      entries.filter((entry) => entry.type === type && (entry.lastWatchedAt !== null) === isSeen).length;
    const seen = tracker.watched(profileId);
    return respond(context, {
      configured: tracker.isOffered,
      clientId: null,
      browserOAuthAvailable: true,
      connected: link !== undefined,
      enabled: link?.enabled ?? false,
      needsReauth: false,
      username: link?.username ?? null,
      profileUrl: link ? siteFor(context) + encodeURIComponent(link.username) : null,
      lastImportAt: timeOrNull(link?.lastSyncAt),
      lastSyncAt: timeOrNull(link?.lastSyncAt),
      lastLibraryRefreshAt: timeOrNull(link?.lastSyncAt),
      lastError: null,
      stats: link?.lastSyncAt
        ? {
            summary: {
              savedMovies: count('movie', false),
              savedShows: count('series', false),
              watchedMovies: count('movie', true),
              watchedShows: count('series', true),
              watchedEpisodes: seen.filter((row) => row.type === 'series').length,
              watchedHours: Math.round(seen.reduce((sum, row) => sum + (row.duration ?? 0), 0) / 3600),
            },
          }
        : null,
      settings: link?.settings ?? { importWatchedHistory: true, syncWatchlist: true },
    });
  }

  routes.get('/status', status);
  routes.post('/oauth/start', (context) => {
    const token = tracker.askByPage(profileOf(context));
    return respond(context, { authorizationUrl: `${siteFor(context)}authorize?request=${token}` });
  });
  routes.post('/enable', (context) => {
    tracker.change(profileOf(context), { enabled: true });
    return status(context);
  });
  routes.post('/disable', (context) => {
    tracker.change(profileOf(context), { enabled: false });
    return status(context);
  });
  routes.post('/settings', async (context) => {
    const settings = await readBody(context, TrackerSettings);
    return respond(context, { settings: tracker.change(profileOf(context), { settings }) });
  });
  routes.post('/sync', async (context) => {
    const profileId = profileOf(context);
    tracker.linked(profileId);
    await tracker.sync(context.var.caller, profileId);
    return respond(context);
  });
  routes.get('/library', async (context) => {
    const profileId = profileOf(context);
    await tracker.keepUp(context.var.caller, profileId);
    const link = tracker.link(profileId);
    const site = siteFor(context);
    return respond(context, {
      connected: link !== undefined,
      enabled: link?.enabled ?? false,
      refreshedAt: timeOrNull(link?.lastSyncAt ?? link?.connectedAt),
      username: link?.username,
      items:
        link?.enabled && link.settings.syncWatchlist
          ? tracker.entries(profileId).map((entry) => item(entry, site))
          : [],
    });
  });
  routes.get(isSimkl ? '/playback' : '/playing', (context) =>
    respond(context, {
      playbacks: tracker.playbacks(profileOf(context)).map(({ at, ...playback }) => ({
        season: null,
        episode: null,
        episodeTitle: null,
        ...playback,
        pausedAt: at,
      })),
    }),
  );
  routes.post(isSimkl ? '/playback/remove' : '/playing/remove', async (context) => {
    tracker.removePlayback(profileOf(context), (await readBody(context, Title)).imdbId);
    return respond(context);
  });
  routes.post('/disconnect', (context) => {
    tracker.disconnect(context.var.caller, profileOf(context));
    return respond(context);
  });

  routes.get('/catch-up', (context) => {
    const profileId = profileOf(context);
    if (!tracker.link(profileId)) return respond(context, null);
    const { watched, saved } = tracker.onlyHere(profileId);
    return respond(context, {
      available: true,
      episodes: watched.filter(({ type }) => type === 'series').length,
      movies: watched.filter(({ type }) => type === 'movie').length,
      watchlist: saved.length,
      heldShows: 0,
    });
  });
  routes.post('/catch-up', async (context) => {
    await tracker.sendOnlyHere(profileOf(context));
    return respond(context);
  });

  if (!isSimkl) return routes;

  routes.post('/pin/start', (context) => {
    const userCode = tracker.askByCode(profileOf(context));
    return respond(context, { userCode, verificationUrl: `${siteFor(context)}pin`, interval: 5, expiresIn: 900 });
  });
  routes.post('/pin/poll', async (context) => {
    const { userCode } = await readBody(context, v.object({ userCode: Text }));
    return respond(context, { status: tracker.stateOf(userCode, profileOf(context)) });
  });
  routes.post('/watchlist/sync', async (context) => {
    const { items, remove } = await readBody(context, WatchlistChange);
    const profileId = profileOf(context);
    if (!tracker.linked(profileId).enabled) return respond(context);
    for (const { imdbId } of items) if (imdbId) await tracker.setPlanned(profileId, imdbId, !remove);
    return respond(context);
  });
  routes.post('/mark-watched', async (context) => {
    const { imdbId, watched } = await readBody(context, WatchedMark);
    const profileId = profileOf(context);
    if (!tracker.linked(profileId).enabled || !imdbId) return respond(context);
    if (watched) await tracker.setStatus(profileId, imdbId, 'watched');
    else await tracker.takeBackWatched(profileId, imdbId);
    return respond(context);
  });
  return routes;
}
