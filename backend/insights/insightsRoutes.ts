import { Hono } from 'hono';
import * as v from 'valibot';
import { answer } from '../http/answer';
import { Count, readBody } from '../http/body';
import type { RequireAccount, SignedIn } from '../http/signedIn';
import type { ProfileOfCall } from '../profiles/profileOfCall';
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

export function insightsRoutes(viewings: Viewings, profileOf: ProfileOfCall, requireAccount: RequireAccount) {
  const routes = new Hono<SignedIn>();
  routes.use(requireAccount);

  routes.post('/sessions', async (context) => {
    const body = await readBody(context, CheckpointBody);
    const { mediaImdbId: mediaId, mediaType, mediaTitle: title, season, episode, platform } = body;
    const activeSeconds = viewings.record(
      profileOf(context, body.profileId),
      body.clientIdempotencyKey,
      { mediaId, mediaType, title, season, episode, platform },
      { startedAt: body.startedAt, activeSeconds: body.activeSeconds },
    );
    return answer(context, { activeSeconds });
  });

  return routes;
}
