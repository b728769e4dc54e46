/*
 * Keeps short-lived sign-in requests in a map and offers routes to create, list, read, answer and
 * withdraw them. Handlers reach existing requests through `requestsOf` or `find`, which drop
 * expired ones and hide those of other accounts. `settle` is the one place where a status changes:
 * it refuses a second answer and tells the account's sockets. A request starts as pending, and the
 * asking device learns the outcome from the socket message or by reading the request again.
 */
import { randomUUID } from 'node:crypto';
import { Hono } from 'hono';
import * as v from 'valibot';
import { type Clock, isoTime } from '../clock';
import { readBody } from '../http/body';
import { httpError } from '../http/httpError';
import { respond } from '../http/respond';
import type { Caller, RequireAccount, SignedInEnv } from '../http/signedIn';
import { createThrottle } from '../http/throttle';
import type { LiveSockets } from '../sync/liveSockets';

const LIFETIME_MS = 5 * 60_000;

const text = (longest: number) => v.pipe(v.string(), v.nonEmpty(), v.maxLength(longest));
const common = { entryId: text(64), deviceName: text(60), platform: text(16) };
/**
 * `flavor` decides which other field is required: `qcCode` for Jellyfin, `requesterPublicKey` for
 * Emby.
 */
const CreateBody = v.variant('flavor', [
  v.object({ ...common, flavor: v.literal('jellyfin'), qcCode: text(16) }),
  v.object({ ...common, flavor: v.literal('emby'), requesterPublicKey: text(512) }),
]);
/**
 * Only the lengths are checked. The server passes these texts on and never decrypts them.
 */
const SealedBody = v.object({ approverPublicKey: text(512), iv: text(64), ciphertext: text(4096) });

interface SignInRequest {
  requestId: string;
  /**
   * The account decides who may see the request, and the device is left out when the new request
   * is announced.
   */
  asker: Caller;
  wish: v.InferOutput<typeof CreateBody>;
  status: 'pending' | 'approved' | 'denied' | 'cancelled';
  createdAt: number;
  /** For Emby: the approving device's credentials for the server, encrypted for the requesting device. */
  sealed?: v.InferOutput<typeof SealedBody>;
}

/**
 * Leaves out `asker`, so device details from the caller don't reach clients. While `sealed` is
 * undefined, spreading it adds no fields.
 */
const onWire = ({ requestId, wish, status, createdAt, sealed }: SignInRequest) => ({
  requestId,
  ...wish,
  status,
  createdAt: isoTime(createdAt),
  expiresAt: isoTime(createdAt + LIFETIME_MS),
  ...sealed,
});

/** Lets a device ask the account's other devices to sign it in to a media server. Requests are in memory only. */
export function signInRequestRoutes(clock: Clock, sockets: LiveSockets, requireAccount: RequireAccount) {
  const requests = new Map<string, SignInRequest>();
  // Counts per account: ten creations per five minutes, shared by all its devices.
  const creations = createThrottle(clock, { limit: 10, windowMs: LIFETIME_MS, text: 'tooManySignInRequestsRight' });

  // Expired requests are removed here on access, so no timer is needed. One created at 0 is still
  // found at 299,999 ms and gone at 300,000. The sweep covers all accounts, not just the caller's.
  function requestsOf({ accountId }: Caller): SignInRequest[] {
    for (const [id, { createdAt }] of requests) if (createdAt + LIFETIME_MS <= clock.now()) requests.delete(id);
    return [...requests.values()].filter(({ asker }) => asker.accountId === accountId);
  }

  // Another account's request gives the same 404 as an unknown ID, so the answer doesn't reveal
  // that it exists.
  function find(caller: Caller, id: string): SignInRequest {
    const request = requestsOf(caller).find(({ requestId }) => requestId === id);
    if (!request) throw httpError(404, 'signInRequestNotFound');
    return request;
  }

  // Nothing is awaited between the check and the change, so of two simultaneous answers one wins
  // and the other gets 409.
  function settle(request: SignInRequest, status: SignInRequest['status'], sealed?: SignInRequest['sealed']): void {
    if (request.status !== 'pending') throw httpError(409, 'thisSignInRequestHasAlready');
    Object.assign(request, { status, sealed });
    sockets.send(request.asker.accountId, 'media_server_signin_update', { requestId: request.requestId, status });
  }

  const routes = new Hono<SignedInEnv>();
  routes.use(requireAccount);

  routes.post('/', async (context) => {
    const asker = context.var.caller;
    const wish = await readBody(context, CreateBody);
    // Comes after the body has been validated, so a malformed request doesn't use up one of the
    // ten.
    creations.take(asker.accountId);
    const request: SignInRequest = { requestId: randomUUID(), asker, wish, status: 'pending', createdAt: clock.now() };
    const { requestId, expiresAt } = onWire(request);
    requests.set(requestId, request);
    sockets.send(asker.accountId, 'media_server_signin_request', { requestId }, { except: asker.deviceId });
    return respond(context, { requestId, expiresAt });
  });

  routes.get('/', (context) => {
    const pending = requestsOf(context.var.caller).filter(({ status }) => status === 'pending');
    return respond(context, { requests: pending.map(onWire) });
  });

  routes.get('/:id', (context) => respond(context, onWire(find(context.var.caller, context.req.param('id')))));

  routes.post('/:id/approve', async (context) => {
    const request = find(context.var.caller, context.req.param('id'));
    // The body is read before `settle` runs, so an invalid one leaves the request pending. If
    // another device answers in the meantime, the check in `settle` still catches it. For Jellyfin
    // the body is ignored.
    settle(request, 'approved', request.wish.flavor === 'emby' ? await readBody(context, SealedBody) : undefined);
    return respond(context);
  });

  routes.post('/:id/deny', (context) => {
    settle(find(context.var.caller, context.req.param('id')), 'denied');
    return respond(context);
  });

  routes.delete('/:id', (context) => {
    const request = find(context.var.caller, context.req.param('id'));
    // Withdrawing a pending request notifies the devices. One that was already answered is removed
    // silently, since its outcome has been sent.
    if (request.status === 'pending') settle(request, 'cancelled');
    requests.delete(request.requestId);
    return respond(context);
  });

  return routes;
}
