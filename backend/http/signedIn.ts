import type { Context, MiddlewareHandler } from 'hono';
import type { SessionRef, Sessions } from '../accounts/sessions';
import { refusal } from './refusal';

/** Who sent a request. */
export interface Caller extends SessionRef {
  /** The device, so that it does not hear of its own changes. */
  deviceId: string | null;
  /** The viewing profile that the app speaks for. Nobody has checked yet whether the account has it. */
  profileId: string | null;
}

export interface SignedIn {
  Variables: {
    caller: Caller;
    /** Fails once the caller's session is over, also by the end of the account. */
    requireOpenSession: () => void;
  };
}

export type RequireAccount = MiddlewareHandler<SignedIn>;

export function createRequireAccount(sessions: Sessions): RequireAccount {
  return async (context, next) => {
    const [scheme, token] = (context.req.header('authorization') ?? '').split(' ');
    if (scheme?.toLowerCase() !== 'bearer' || !token) throw refusal(401, 'noAuthenticationTokenProvided');
    context.set('caller', {
      ...(await sessions.check(token)),
      deviceId: context.req.header('x-device-id') ?? null,
      profileId: context.req.header('x-profile-id') ?? null,
    });
    context.set('requireOpenSession', () => sessions.requireOpen(context.var.caller));
    await next();
  };
}

/** Guests pass. A token that is sent must hold, so that the app renews one that has run out. */
export const allowGuests =
  (requireAccount: RequireAccount): RequireAccount =>
  (context, next) =>
    context.req.header('authorization') ? requireAccount(context, next) : next();

/** Null for a guest. */
export const accountOf = (context: Context<SignedIn>) => (context.var.caller as Caller | undefined)?.accountId ?? null;
