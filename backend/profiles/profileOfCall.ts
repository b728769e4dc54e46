import type { Context } from 'hono';
import type { SignedIn } from '../http/signedIn';
import type { Profiles } from './profiles';

export type ProfileOfCall = ReturnType<typeof createProfileOfCall>;

/** The profile that a call is about: the one in its body, else in its address, else the one the app speaks for. */
export function createProfileOfCall(profiles: Profiles) {
  return (context: Context<SignedIn>, named?: string): string => {
    const { accountId, profileId } = context.var.caller;
    return profiles.get(accountId, named || context.req.query('profileId') || profileId).id;
  };
}
