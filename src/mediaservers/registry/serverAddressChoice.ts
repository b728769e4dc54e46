import { createSingleFlight } from '#/core/caching';
import { systemClock, withinBudget } from '#/core/clock';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { asRecord } from '#/core/values/records';
import { HttpFailure, type HttpFunction, type HttpRequest, type HttpResponse } from '#/platform/http';
import { apiBaseOf, PUBLIC_INFO_PATH, parseBody, REQUEST_TIMEOUT_MS } from '../client/serverTransport';
import { distinctAddresses } from '../rules/serverAddresses';
import { serverText } from '../rules/serverItems';

const PROBE_MS = 1500;
/** For servers that have to wake up, or have a slow connection. */
const SLOW_PROBE_MS = 6000;
/** When to check whether a server is still on that doesn't respond to a request, and how long that may take. */
const CHECK_AFTER_MS = 5000;
const MAX_INFO_BYTES = 64 * 1024;

/**
 * Chooses the address for each server. In another network, a different server may respond at the same address. An
 * address therefore gets no token until it has returned the id of the linked server.
 */
export function createAddressChoice(http: HttpFunction, alternatesOf: (entryId: string) => string[]) {
  /** By entry id: the last address that returned the server's id. Removed when it fails. */
  const chosen = new Map<string, string>();
  const shared = createSingleFlight<HttpResponse>();

  function requestServer(entry: MediaServerEntry, base: string, timeoutMs: number): Promise<HttpResponse> {
    const url = apiBaseOf(entry.type, base) + PUBLIC_INFO_PATH;
    const headers = { Accept: 'application/json' };
    return shared(`${url}|${timeoutMs}`, () =>
      http({ url, headers, timeoutMs, redirect: 'same-host', maxBytes: MAX_INFO_BYTES }),
    );
  }

  function isServerOf(entry: MediaServerEntry, response: HttpResponse): boolean {
    // While Jellyfin starts, the field is called `id`.
    const { Id, id } = asRecord(parseBody(response));
    return response.status === 200 && serverText(Id ?? id) === entry.serverId;
  }

  return {
    /**
     * Returns the first address that responds: the home address, the one for outside the home network, or one that the
     * server has reported. If none responds, returns the home address.
     */
    async choose(entry: MediaServerEntry): Promise<string> {
      const candidates = distinctAddresses([entry.address, entry.awayAddress, ...alternatesOf(entry.id)]);
      const lastChosen = chosen.get(entry.id);
      if (lastChosen && candidates.includes(lastChosen)) return lastChosen;
      chosen.delete(entry.id);
      // A single address is checked by its first request, whose timeout is long enough for a slow server.
      if (candidates.length === 1) return entry.address;
      const respondsAt = async (base: string, timeoutMs: number) => {
        if (isServerOf(entry, await requestServer(entry, base, timeoutMs))) return base;
        throw new Error('Another server answers at this address');
      };
      let reached: string | null = null;
      for (const base of candidates) reached ??= await respondsAt(base, PROBE_MS).catch(() => null);
      // Tries again with a longer timeout before it falls back to the home address, which only works at home.
      reached ??= await Promise.any(candidates.map((base) => respondsAt(base, SLOW_PROBE_MS))).catch(() => null);
      if (!reached) return entry.address;
      chosen.set(entry.id, reached);
      // The home address may only have failed because the server had to wake up. Nothing waits for this check, since it
      // fails away from home.
      if (reached !== entry.address) {
        const chooseHome = () => chosen.set(entry.id, entry.address);
        respondsAt(entry.address, PROBE_MS).then(chooseHome, () => {});
      }
      return reached;
    },

    /**
     * Sends requests only to the entry's own server, and treats any other as offline. Replaces a 401, which would
     * end the sign-in, with a 403 if the server still accepts the user: servers also send a 401 for features that are
     * switched off.
     */
    guarded(entry: MediaServerEntry, base: string, userId: string): HttpFunction {
      /**
       * Throws if another server responds. A server that has only begun to start sends a 503 and no id to check, so that
       * response is returned.
       */
      async function check(timeoutMs = PROBE_MS): Promise<HttpResponse | null> {
        // Longer timeouts are for responses that need the server's disks. This one doesn't.
        const response = await requestServer(entry, base, Math.min(timeoutMs, REQUEST_TIMEOUT_MS));
        if (response.status === 503) return response;
        if (!isServerOf(entry, response)) throw new HttpFailure('aborted', 'Another server answers at this address');
        if (!chosen.has(entry.id)) chosen.set(entry.id, base);
        return null;
      }
      async function isSignedOut({ headers, timeoutMs }: HttpRequest): Promise<boolean> {
        const url = `${apiBaseOf(entry.type, base)}/Users/${encodeURIComponent(userId)}`;
        return (
          (await http({ url, headers, timeoutMs, redirect: 'same-host', maxBytes: MAX_INFO_BYTES })).status === 401
        );
      }
      /** Responses may have to wait for the server's disks. The public info doesn't, so it tells whether to wait. */
      async function sendWhileOnline(request: HttpRequest): Promise<HttpResponse> {
        // On a slow connection, a response may arrive for minutes.
        let hasBegun = false;
        const onProgress = () => {
          hasBegun = true;
        };
        const response = http({ ...request, onProgress });
        const settled = response.then(
          () => true,
          () => true,
        );
        if ((await withinBudget(settled, CHECK_AFTER_MS, systemClock)) || hasBegun) return response;
        await Promise.race([response, check(CHECK_AFTER_MS).catch((error) => hasBegun || Promise.reject(error))]);
        return response;
      }
      return async (request) => {
        const starting = chosen.get(entry.id) === base ? null : await check(request.timeoutMs);
        if (starting) return starting;
        const response = await sendWhileOnline(request);
        if (response.status !== 401) return response;
        return (
          (await check(request.timeoutMs)) ?? ((await isSignedOut(request)) ? response : { ...response, status: 403 })
        );
      };
    },

    /** With `base`, forgets the chosen address only if it is `base`. */
    forget(entryId: string, base?: string): void {
      if (base === undefined || chosen.get(entryId) === base) chosen.delete(entryId);
    },

    forgetAll: () => chosen.clear(),
  };
}
