import type { Context, MiddlewareHandler } from 'hono';
import type { SessionRef, Sessions } from '../accounts/sessions';
import { httpError } from './httpError';

export interface Caller extends SessionRef {
  /** The sending device, which receives no events about its own changes. */
  deviceId: string | null;
  /** The profile that is active in the app. It isn't checked yet, and may belong to another account. */
  profileId: string | null;
}

export interface SignedInEnv {
  Variables: {
    caller: Caller;
    /**
     * Throws if the caller's session has ended, for example because the account was deleted. On routes that may store
     * data, also throws if the account is full.
     */
    requireOpenSession: () => void;
  };
}

export type RequireAccount = MiddlewareHandler<SignedInEnv>;

/** Several times the length of the app's IDs. Every event to the account's other devices contains the ID. */
export const MAX_DEVICE_ID_LENGTH = 100;

export function createRequireAccount(sessions: Sessions): RequireAccount {
  return async (context, next) => {
    const [scheme, token] = (context.req.header('authorization') ?? '').split(' ');
    if (scheme?.toLowerCase() !== 'bearer' || !token) throw httpError(401, 'noAuthenticationTokenProvided');
    context.set('caller', {
      ...(await sessions.check(token)),
      deviceId: context.req.header('x-device-id')?.slice(0, MAX_DEVICE_ID_LENGTH) ?? null,
      profileId: context.req.header('x-profile-id') ?? null,
    });
    context.set('requireOpenSession', () => sessions.requireOpen(context.var.caller));
    await next();
  };
}

/** Lets guests pass. If there is a token, it must be valid, so that the app renews an expired one. */
export const allowGuests =
  (requireAccount: RequireAccount): RequireAccount =>
  (context, next) =>
    context.req.header('authorization') ? requireAccount(context, next) : next();

/** Null for a guest. */
export const accountIdOf = (context: Context<SignedInEnv>) =>
  (context.var.caller as Caller | undefined)?.accountId ?? null;
