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

export const httpStatusOf = (error: unknown): number | null => (error instanceof MediaServerError ? error.http : null);

/**
 * Returns null if the code has expired or the attempt was cancelled. Keeps polling while the server is offline or
 * starting.
 */
export async function waitForQuickConnect(secret: string, { client, clock, isCurrent }: Waiting) {
  const deadline = clock.now() + QUICK_CONNECT.forMs;
  while (isCurrent() && clock.now() < deadline) {
    await wait(clock, QUICK_CONNECT.everyMs);
    if (!isCurrent()) break;
    const isApproved = await client.quickConnectApproved(secret).catch((error) => {
      if (httpStatusOf(error) !== null && httpStatusOf(error) !== 503) throw error;
      return false;
    });
    if (isApproved && isCurrent()) return client.authenticateWithQuickConnect(secret);
  }
  return null;
}

/**
 * Returns null unless the other device approved. For Jellyfin, the server is polled with `secret`. For Emby, the
 * backend returns the encrypted sign-in.
 */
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
    // Keeps polling if this request fails, since the other device may still approve.
    const result = await handoff.pollHandoff(request.requestId).catch(() => undefined);
    if (result === undefined) continue;
    if (!result || pollOutcome(result) === 'ended') break;
    if (pollOutcome(result) !== 'sealed') continue;
    const payload = parseHandoffPayload(await handoff.openHandoff(request, result), entry.serverId);
    return payload && { ...payload, userName: entry.userName, serverId: entry.serverId };
  }
  return null;
}
