import { type Clock, wait } from '#/core/clock';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import type { MediaServerClient } from '../../client/mediaServerClient';
import { MediaServerError } from '../../client/mediaServerError';
import type { MediaServerAuth } from '../../client/serverSession';
import { parseHandoffPayload, pollOutcome } from '../../handoff/handoffText';
import type { mediaServerHandoff, OwnHandoff } from '../../handoff/mediaServerHandoff';

export type SignInClient = Pick<
  MediaServerClient,
  | 'quickConnectEnabled'
  | 'publicUsers'
  | 'authenticateByName'
  | 'quickConnectInitiate'
  | 'quickConnectApproved'
  | 'authenticateWithQuickConnect'
>;
export type HandoffRequester = Pick<
  typeof mediaServerHandoff,
  'handoffAvailable' | 'createHandoffRequest' | 'pollHandoff' | 'openHandoff' | 'cancelHandoff'
>;

interface Waiting {
  client: SignInClient;
  clock: Clock;
  isCurrent(): boolean;
}

const QUICK_CONNECT = { everyMs: 3000, forMs: 300_000 };
const HANDOFF = { everyMs: 2000, graceMs: 2000 };

export const httpOf = (error: unknown): number | null => (error instanceof MediaServerError ? error.http : null);

/** Null when the time is up or nobody waits any more. A server that is away or starting is asked again. */
export async function waitForQuickConnect(secret: string, { client, clock, isCurrent }: Waiting) {
  const deadline = clock.now() + QUICK_CONNECT.forMs;
  while (isCurrent() && clock.now() < deadline) {
    await wait(clock, QUICK_CONNECT.everyMs);
    if (!isCurrent()) break;
    const isApproved = await client.quickConnectApproved(secret).catch((error) => {
      if (httpOf(error) !== null && httpOf(error) !== 503) throw error;
      return false;
    });
    if (isApproved && isCurrent()) return client.authenticateWithQuickConnect(secret);
  }
  return null;
}

/** Null unless the other device approved. Jellyfin is asked with `secret`; Emby's sign-in comes sealed. */
export async function waitForHandoff(
  { request, entry, secret }: { request: OwnHandoff; entry: MediaServerEntry; secret: string | undefined },
  handoff: HandoffRequester,
  { client, clock, isCurrent }: Waiting,
): Promise<MediaServerAuth | null> {
  while (isCurrent() && clock.now() < request.expiresAt + HANDOFF.graceMs) {
    await wait(clock, HANDOFF.everyMs);
    if (!isCurrent()) break;
    const isApproved = secret && (await client.quickConnectApproved(secret).catch(() => false));
    if (isApproved && isCurrent()) return client.authenticateWithQuickConnect(secret);
    // A backend that can't be reached has not ended the request.
    const result = await handoff.pollHandoff(request.requestId).catch(() => undefined);
    if (result === undefined) continue;
    if (!result || pollOutcome(result) === 'ended') break;
    if (pollOutcome(result) !== 'sealed') continue;
    const payload = parseHandoffPayload(await handoff.openHandoff(request, result), entry.serverId);
    return payload && { ...payload, userName: entry.userName, serverId: entry.serverId };
  }
  return null;
}
