import { Hono } from 'hono';
import * as v from 'valibot';
import type { Clock } from '../clock';
import { Count, checked, readBody } from '../http/body';
import { respond } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import type { GetTitles } from '../metadata/titles';
import type { ProfileOfRequest } from '../profiles/profileOfRequest';
import type { History } from '../sync/history';
import { insightsReport } from './report';
import type { Viewings } from './viewings';

const DAY_SECONDS = 24 * 60 * 60;
const Name = v.pipe(v.string(), v.nonEmpty(), v.maxLength(1000));

const CheckpointBody = v.object({
  clientIdempotencyKey: Name,
  mediaImdbId: Name,
  mediaType: Name,
  mediaTitle: Name,
  season: v.nullish(Count, null),
  episode: v.nullish(Count, null),
  platform: Name,
  startedAt: v.pipe(v.string(), v.transform(Date.parse), v.finite()),
  activeSeconds: v.pipe(Count, v.minValue(1), v.maxValue(DAY_SECONDS)),
  profileId: v.optional(v.string()),
});

function isTimeZone(timeZone: string): boolean {
  try {
    return !!new Intl.DateTimeFormat('en', { timeZone });
  } catch {
    return false;
  }
}

const ReportQuery = v.object({
  range: v.optional(v.picklist(['month', 'year']), 'month'),
  // UTC if the backend's machine doesn't know the device's time zone.
  tz: v.fallback(v.pipe(v.string(), v.check(isTimeZone)), 'UTC'),
});

interface InsightsServices {
  clock: Clock;
  viewings: Viewings;
  history: History;
  getTitles: GetTitles;
  profileOf: ProfileOfRequest;
  requireAccount: RequireAccount;
}

export function insightsRoutes({ clock, viewings, history, getTitles, profileOf, requireAccount }: InsightsServices) {
  const routes = new Hono<SignedInEnv>();
  routes.use(requireAccount);

  routes.get('/', async (context) => {
    const { range, tz: timeZone } = checked(ReportQuery, context.req.query());
    const profileId = profileOf(context);
    // Without titles, the report only lacks its genres.
    const titles = await getTitles().then(
      (metadata) => metadata.titles,
      () => [],
    );
    const watched = { viewings: viewings.list(profileId), history: history.list(profileId) };
    return respond(context, insightsReport({ range, timeZone, now: clock.now(), titles, ...watched }));
  });

  routes.post('/sessions', async (context) => {
    const body = await readBody(context, CheckpointBody);
    const { mediaImdbId: mediaId, mediaType, mediaTitle: title, season, episode, platform } = body;
    const activeSeconds = viewings.record(
      profileOf(context, body.profileId),
      body.clientIdempotencyKey,
      { mediaId, mediaType, title, season, episode, platform },
      { startedAt: body.startedAt, activeSeconds: body.activeSeconds },
    );
    return respond(context, { activeSeconds });
  });

  return routes;
}
