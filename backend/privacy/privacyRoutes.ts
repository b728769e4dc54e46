import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import { readBody } from '../http/body';
import { httpError } from '../http/httpError';
import { respond } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import type { ProfileOfRequest } from '../profiles/profileOfRequest';
import type { Profiles } from '../profiles/profiles';
import type { Privacy } from './privacy';

interface PrivacyServices {
  privacy: Privacy;
  profiles: Profiles;
  profileOf: ProfileOfRequest;
  requireAccount: RequireAccount;
}

export function privacyRoutes({ privacy, profiles, profileOf, requireAccount }: PrivacyServices) {
  const routes = new Hono<SignedInEnv>();

  function accountOfMainProfile(context: Context<SignedInEnv>): string {
    const { accountId, profileId } = context.var.caller;
    if (!profiles.isMain(accountId, profileId)) throw httpError(403, 'onlyTheMainProfileCanManage2');
    return accountId;
  }

  routes.get('/friends/activity-visibility', requireAccount, (context) =>
    respond(context, { activityVisible: privacy.isActivityVisible(profileOf(context)) }),
  );
  routes.patch('/friends/activity-visibility', requireAccount, async (context) => {
    const { visible } = await readBody(context, v.object({ visible: v.boolean() }));
    privacy.setActivityVisible(context.var.caller.accountId, profileOf(context), visible);
    return respond(context, { activityVisible: visible });
  });

  routes.get('/friends/discoverability', requireAccount, (context) =>
    respond(context, { findableByName: privacy.isFindableByName(context.var.caller.accountId) }),
  );
  routes.patch('/friends/discoverability', requireAccount, async (context) => {
    const { findableByName } = await readBody(context, v.object({ findableByName: v.boolean() }));
    privacy.setFindableByName(context.var.caller.accountId, findableByName);
    return respond(context, { findableByName });
  });

  routes.get('/user/kids-activity', requireAccount, (context) =>
    respond(context, { shareKidsActivity: privacy.sharesKidsActivity(accountOfMainProfile(context)) }),
  );
  routes.patch('/user/kids-activity', requireAccount, async (context) => {
    const accountId = accountOfMainProfile(context);
    const { shareKidsActivity } = await readBody(context, v.object({ shareKidsActivity: v.boolean() }));
    privacy.setSharesKidsActivity(accountId, shareKidsActivity);
    return respond(context, { shareKidsActivity });
  });

  return routes;
}
