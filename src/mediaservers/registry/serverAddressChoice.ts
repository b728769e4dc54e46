import { createSingleFlight } from '#/core/caching';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { asRecord } from '#/core/values/records';
import { HttpFailure, type HttpFunction, type HttpRequest, type HttpResponse } from '#/platform/http';
import { apiBaseOf, PUBLIC_INFO_PATH, parseBody } from '../client/serverTransport';
import { distinctAddresses } from '../rules/serverAddresses';
import { serverText } from '../rules/serverItems';

const PROBE_MS = 1500;
/** For a server that wakes up first, or lies behind a slow line. */
const SLOW_PROBE_MS = 6000;
const MAX_INFO_BYTES = 64 * 1024;

/**
 * Which address each server is reached at. On another network a stranger may answer at the same address, so no token
 * goes to one before it has told the id of the linked server.
 */
export function createAddressChoice(http: HttpFunction, alternatesOf: (entryId: string) => string[]) {
  /** By entry id: the address that has told the server's id, and has not failed since. */
  const chosen = new Map<string, string>();
  const shared = createSingleFlight<HttpResponse>();

  function requestServer(entry: MediaServerEntry, base: string, timeoutMs: number): Promise<HttpResponse> {
    const url = apiBaseOf(entry.type, base) + PUBLIC_INFO_PATH;
    const headers = { Accept: 'application/json' };
    return shared(`${url}|${timeoutMs}`, () =>
      http({ url, headers, timeoutMs, redirect: 'same-host', maxBytes: MAX_INFO_BYTES }),
    );
  }

  const isServerOf = (entry: MediaServerEntry, response: HttpResponse) =>
    response.status === 200 && serverText(asRecord(parseBody(response)).Id) === entry.serverId;

  return {
    /** The first of home, away and learned addresses where the server answers. With none it is the home address. */
    async choose(entry: MediaServerEntry): Promise<string> {
      const candidates = distinctAddresses([entry.address, entry.awayAddress, ...alternatesOf(entry.id)]);
      const lastChosen = chosen.get(entry.id);
      if (lastChosen && candidates.includes(lastChosen)) return lastChosen;
      chosen.delete(entry.id);
      // A single address is checked by its first request, which has the time for a slow server.
      if (candidates.length === 1) return entry.address;
      const answersAt = async (base: string, timeoutMs: number) => {
        if (isServerOf(entry, await requestServer(entry, base, timeoutMs))) return base;
        throw new Error('Another server answers at this address');
      };
      let reached: string | null = null;
      for (const base of candidates) reached ??= await answersAt(base, PROBE_MS).catch(() => null);
      // The home address alone would have the time for a slow server, and away from home nothing answers there.
      reached ??= await Promise.any(candidates.map((base) => answersAt(base, SLOW_PROBE_MS))).catch(() => null);
      if (reached) chosen.set(entry.id, reached);
      return reached ?? entry.address;
    },

    /**
     * Sends only to the entry's own server; a stranger counts as no answer. A 401 ends the sign-in, so it is passed on
     * only where the server no longer knows the user: it gives the same answer for what is merely switched off.
     */
    guarded(entry: MediaServerEntry, base: string, userId: string): HttpFunction {
      /** Gives the answer of a server that is starting: it can't tell its id yet. */
      async function check(timeoutMs = PROBE_MS): Promise<HttpResponse | null> {
        const response = await requestServer(entry, base, timeoutMs);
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
      return async (request) => {
        const starting = chosen.get(entry.id) === base ? null : await check(request.timeoutMs);
        if (starting) return starting;
        const response = await http(request);
        if (response.status !== 401) return response;
        return (
          (await check(request.timeoutMs)) ?? ((await isSignedOut(request)) ? response : { ...response, status: 403 })
        );
      };
    },

    /** With a base, only when that is the one in use. */
    forget(entryId: string, base?: string): void {
      if (base === undefined || chosen.get(entryId) === base) chosen.delete(entryId);
    },

    forgetAll: () => chosen.clear(),
  };
}
