import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { RequestFailure } from '#/core/requests/requestClient';
import type { MediaServerSecret } from '#/core/servers/mediaServerSecrets';
import type { MediaServerEntry, MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { asRecord, textOrNull } from '#/core/values/records';
import { timeOf } from '#/core/values/times';
import { nativeModules } from '#/platform/device/nativeModules';
import type { handoffKeys } from '#/platform/transfers/handoffKeys';
import type { MediaServerClient } from '../client/mediaServerClient';
import { buildHandoffPayload, type HandoffRequest, readHandoffRequest, readHandoffRequests } from './handoffText';

/** A request that this device waits on. */
export interface OwnHandoff {
  requestId: string;
  /** Epoch milliseconds. */
  expiresAt: number;
  /** Emby: the key pair that opens the answer. */
  keyId?: string | undefined;
}

/** The backend has no hand-off. */
export class HandoffRouteMissing extends Error {
  override name = 'HandoffRouteMissing';
  override message = 'handoff route missing';
}

const COLLECTION = '/media-servers/signin-requests';
const MAX_DEVICE_NAME = 60;

const pathOf = (requestId: string) => `${COLLECTION}/${encodeURIComponent(requestId)}`;
const httpStatusOf = (error: unknown) => (error instanceof RequestFailure ? error.response?.status : undefined);

/**
 * Lets one device of an account sign another in to a server. On Jellyfin it approves the other's Quick Connect code; on
 * Emby it seals its own sign-in for the other's key. The backend never sees a token.
 */
function createMediaServerHandoff(api: ApiClient, keys: typeof handoffKeys | undefined) {
  const settled = new Set<string>();
  let isRouteMissing = false;

  function requireKeys(): typeof handoffKeys {
    if (!keys) throw new Error('handoff crypto unavailable');
    return keys;
  }

  function forgetKey(keyId: string | undefined): void {
    if (keyId) void keys?.handoffForget(keyId);
  }

  return {
    /** The requests that this device has made or answered: it is not asked about them. */
    settledRequests: settled as ReadonlySet<string>,

    handoffAvailable: (flavor: MediaServerFlavor): boolean => !isRouteMissing && (flavor === 'jellyfin' || !!keys),

    async createHandoffRequest(entry: MediaServerEntry, deviceName: string, qcCode?: string): Promise<OwnHandoff> {
      const key = entry.type === 'emby' ? await requireKeys().handoffNewKey() : undefined;
      try {
        const { data } = await api.post(COLLECTION, {
          entryId: entry.id,
          flavor: entry.type,
          deviceName: deviceName.slice(0, MAX_DEVICE_NAME),
          platform: 'app',
          ...(key ? { requesterPublicKey: key.publicKey } : { qcCode }),
        });
        const made = asRecord(data.data);
        const [requestId, expiresAt] = [textOrNull(made.requestId), timeOf(made.expiresAt)];
        if (!requestId || !expiresAt) throw new Error('handoff: no request');
        settled.add(requestId);
        return { requestId, expiresAt, keyId: key?.keyId };
      } catch (error) {
        forgetKey(key?.keyId);
        if (httpStatusOf(error) !== 404 && httpStatusOf(error) !== 405) throw error;
        isRouteMissing = true;
        throw new HandoffRouteMissing();
      }
    },

    /** Null for a request that is gone. */
    pollHandoff: (requestId: string): Promise<HandoffRequest | null> =>
      api.get(pathOf(requestId)).then(
        ({ data }) => readHandoffRequest(data.data),
        (error) => (httpStatusOf(error) === 404 ? null : Promise.reject(error)),
      ),

    /** Never fails: a request that the backend still holds runs out by itself. */
    async cancelHandoff({ requestId, keyId }: OwnHandoff): Promise<void> {
      forgetKey(keyId);
      await api.delete(pathOf(requestId)).catch(() => {});
    },

    async openHandoff({ requestId, keyId }: OwnHandoff, result: HandoffRequest): Promise<string> {
      const { approverPublicKey, iv, ciphertext } = result;
      if (!keys || !keyId || !approverPublicKey || !iv || !ciphertext) throw new Error('handoff: nothing to open');
      return keys.handoffOpen(keyId, approverPublicKey, requestId, iv, ciphertext);
    },

    async listHandoffRequests(): Promise<HandoffRequest[]> {
      return readHandoffRequests(asRecord((await api.get(COLLECTION)).data.data).requests);
    },

    /** The entry's own flavor decides: a request that names another one gets no token sealed for it. */
    async approveHandoff(
      { requestId, qcCode, requesterPublicKey }: HandoffRequest,
      entry: MediaServerEntry,
      client: MediaServerClient,
      secret: MediaServerSecret,
    ): Promise<void> {
      settled.add(requestId);
      let body = {};
      if (entry.type === 'emby') {
        const payload = buildHandoffPayload({ ...secret, serverId: entry.serverId });
        body = await requireKeys().handoffSeal(requesterPublicKey, requestId, payload);
      } else {
        if (!qcCode) throw new Error('handoff: no code');
        if (!(await client.quickConnectAuthorize(qcCode))) throw new Error('handoff: code refused');
      }
      await api.post(`${pathOf(requestId)}/approve`, body);
    },

    /** Never fails, like a cancel. */
    async denyHandoff(requestId: string): Promise<void> {
      settled.add(requestId);
      await api.post(`${pathOf(requestId)}/deny`, {}).catch(() => {});
    },
  };
}

export const mediaServerHandoff = createMediaServerHandoff(apiClient, nativeModules.KinzoServerDiscovery);
