import { createHmac, randomUUID } from 'node:crypto';
import { sign as signToken, verify as verifyToken } from 'hono/jwt';
import type { Clock } from '../clock';
import { httpError } from '../http/httpError';
import type { Store } from '../store/store';
import type { Accounts } from './accounts';
import { hashToken, randomToken } from './secrets';

interface Session {
  refresh: string;
  /** The refresh token before the current one. */
  previous: string | null;
  /** Whether the device has used the current tokens, which shows that it received them. */
  arrived: boolean;
  /** Number of refreshes. Access tokens contain it as `gen`. */
  generation: number;
  refreshedAt: number;
  /** When the session expires if it isn't used. A refresh never makes this earlier, even if the clock was set back. */
  goodUntil?: number;
}

interface Tokens {
  accessToken: string;
  refreshToken: string;
}

type Claims = {
  sub: string;
  sid: string;
  gen: number;
  iat: number;
  exp: number;
};

export interface SessionRef {
  accountId: string;
  sessionId: string;
}

const ACCESS_LIFE_MS = 60 * 60_000;
const UNUSED_LIFE_MS = 180 * 24 * 60 * 60_000;
const REUSE_WINDOW_MS = 60_000;
const MAX_SESSIONS = 200;

export type Sessions = ReturnType<typeof createSessions>;

/**
 * Each signed-in device has a session with a short-lived signed access token and a refresh token that works once.
 * Reusing a refresh token ends the session, since the token may be stolen. There are two exceptions, in which the
 * device gets the same new token again:
 * - It hasn't used the new token yet, and may have missed the first response.
 * - The first use was less than a minute ago, and another window of the same browser may still have the old token.
 */
export function createSessions(
  store: Store,
  clock: Clock,
  accounts: Pick<Accounts, 'exists'>,
  onEnd: (session: SessionRef) => void,
) {
  const sessions = store.table<Session>('sessions');
  const keys = store.table<string>('keys');

  const key = () => {
    const kept = keys.get('backend', 'access');
    if (kept) return kept;
    const fresh = randomToken();
    keys.set('backend', 'access', fresh);
    return fresh;
  };
  /** The refresh secret that replaces `secret`. It is derived, so it doesn't have to be stored. */
  const successorOf = ({ sessionId }: SessionRef, secret: string) =>
    createHmac('sha256', key()).update(`${sessionId}.${secret}`).digest('base64url');

  async function tokensOf(
    { accountId, sessionId }: SessionRef,
    refreshSecret: string,
    generation: number,
  ): Promise<Tokens> {
    const now = clock.now();
    const claims: Claims = {
      sub: accountId,
      sid: sessionId,
      gen: generation,
      iat: Math.floor(now / 1000),
      exp: Math.floor((now + ACCESS_LIFE_MS) / 1000),
    };
    return {
      accessToken: await signToken(claims, key()),
      refreshToken: `${accountId}.${sessionId}.${refreshSecret}`,
    };
  }

  function end(session: SessionRef) {
    sessions.delete(session.accountId, session.sessionId);
    onEnd(session);
  }

  function readRefreshToken(token: string) {
    const [accountId = '', sessionId = '', secret = ''] = token.split('.');
    const session = sessions.get(accountId, sessionId);
    return { ref: { accountId, sessionId }, session, secret, hash: hashToken(secret) };
  }

  return {
    /** Ends the least recently refreshed sessions if there are too many. */
    start(accountId: string): Promise<Tokens> {
      const held = [...sessions.of(accountId)].sort(([, a], [, b]) => b.refreshedAt - a.refreshedAt);
      for (const [sessionId] of held.slice(MAX_SESSIONS - 1)) end({ accountId, sessionId });
      const ref = { accountId, sessionId: randomUUID() };
      const secret = randomToken();
      sessions.set(accountId, ref.sessionId, {
        refresh: hashToken(secret),
        previous: null,
        arrived: true,
        generation: 1,
        refreshedAt: clock.now(),
      });
      return tokensOf(ref, secret, 1);
    },

    async refresh(token: string): Promise<Tokens> {
      const { ref, session, secret, hash } = readRefreshToken(token);
      // A device that missed the response to its account's deletion learns of it from this error.
      if (!accounts.exists(ref.accountId)) throw httpError(401, 'userNotFound');
      if (!session) throw httpError(401, 'invalidOrExpiredRefreshToken');
      const age = clock.now() - session.refreshedAt;
      const goodUntil = session.goodUntil ?? session.refreshedAt + UNUSED_LIFE_MS;
      const successor = successorOf(ref, secret);
      if (hash === session.previous && (!session.arrived || age < REUSE_WINDOW_MS)) {
        return tokensOf(ref, successor, session.generation);
      }
      if (hash !== session.refresh || clock.now() > goodUntil) {
        end(ref);
        throw httpError(401, hash === session.refresh ? 'invalidOrExpiredRefreshToken' : 'refreshTokenReuseDetected');
      }
      const generation = session.generation + 1;
      const exchange = async () =>
        sessions.set(ref.accountId, ref.sessionId, {
          refresh: hashToken(successor),
          previous: hash,
          arrived: false,
          generation,
          refreshedAt: clock.now(),
          goodUntil: Math.max(goodUntil, clock.now() + UNUSED_LIFE_MS),
        });
      try {
        await store.keep(exchange);
      } catch {
        // If the backend's disk is full, the device keeps its refresh token. It can still read with a new access token.
        return tokensOf(ref, secret, session.generation);
      }
      return tokensOf(ref, successor, generation);
    },

    /** Returns the session of an access token. Throws if the token is forged or expired, or its session has ended. */
    async check(token: string): Promise<SessionRef> {
      // The token's times are checked below, by the backend's clock.
      const payload = await verifyToken(token, key(), { alg: 'HS256', exp: false, iat: false }).catch(() => {
        throw httpError(401, 'invalidToken');
      });
      const claims = payload as Claims;
      if (claims.exp * 1000 <= clock.now()) throw httpError(401, 'tokenHasExpired');
      const session = sessions.get(claims.sub, claims.sid);
      if (!session) throw httpError(401, 'sessionRevoked');
      if (!session.arrived && claims.gen === session.generation) {
        store.unkept(() => sessions.set(claims.sub, claims.sid, { ...session, arrived: true }));
      }
      return { accountId: claims.sub, sessionId: claims.sid };
    },

    requireOpen({ accountId, sessionId }: SessionRef): void {
      if (!sessions.get(accountId, sessionId)) throw httpError(401, 'sessionRevoked');
    },

    endByToken(token: string) {
      const { ref, session, hash } = readRefreshToken(token);
      if (session && (hash === session.refresh || hash === session.previous)) end(ref);
    },

    endAll(accountId: string) {
      for (const sessionId of [...sessions.of(accountId).keys()]) end({ accountId, sessionId });
    },
  };
}
