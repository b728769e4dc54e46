import type { Context } from 'hono';
import type { SignedInEnv } from '../http/signedIn';
import type { Profiles } from './profiles';

export type ProfileOfRequest = ReturnType<typeof createProfileOfRequest>;

/** The profile that a request is about: from its body, else its query, else the app's active profile. */
export function createProfileOfRequest(profiles: Profiles) {
  return (context: Context<SignedInEnv>, named?: string): string => {
    const { accountId, profileId } = context.var.caller;
    return profiles.get(accountId, named || context.req.query('profileId') || profileId).id;
  };
}
