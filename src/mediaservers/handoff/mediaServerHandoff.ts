import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import type { MediaServerSecret } from '#/core/servers/mediaServerSecrets';
import type { MediaServerEntry, MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { asRecord, textOrNull } from '#/core/values/records';
import { parseTime } from '#/core/values/times';
import { failureStatus } from '#/library/failureStatus';
import { nativeModules } from '#/platform/device/nativeModules';
import type { handoffKeys } from '#/platform/transfers/handoffKeys';
import type { MediaServerClient } from '../client/mediaServerClient';
import { buildHandoffPayload, type HandoffRequest, readHandoffRequest, readHandoffRequests } from './handoffText';

/** A sign-in request that this device has sent. */
export interface OwnHandoff {
  requestId: string;
  /** Epoch milliseconds. */
  expiresAt: number;
  /** For Emby: the key pair that decrypts the sign-in. */
  keyId?: string;
}

/** Thrown if the backend can't pass sign-in requests between devices. */
export class HandoffRouteMissing extends Error {
  override name = 'HandoffRouteMissing';
  override message = 'handoff route missing';
}

const COLLECTION = '/media-servers/signin-requests';
const MAX_DEVICE_NAME = 60;

const pathOf = (requestId: string) => `${COLLECTION}/${encodeURIComponent(requestId)}`;

/**
 * Lets one device of an account sign another one in to a server. For Jellyfin, it approves the other device's Quick
 * Connect code. For Emby, it encrypts its own sign-in with the other device's public key. The backend never sees a
 * token.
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
    /** Requests that this device has sent, approved or denied. The user isn't asked about them. */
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
        const [requestId, expiresAt] = [textOrNull(made.requestId), parseTime(made.expiresAt)];
        if (!requestId || !expiresAt) throw new Error('handoff: no request');
        settled.add(requestId);
        return { requestId, expiresAt, keyId: key?.keyId };
      } catch (error) {
        forgetKey(key?.keyId);
        if (failureStatus(error) !== 404 && failureStatus(error) !== 405) throw error;
        isRouteMissing = true;
        throw new HandoffRouteMissing();
      }
    },

    /** Returns null if the request no longer exists. */
    pollHandoff: (requestId: string): Promise<HandoffRequest | null> =>
      api.get(pathOf(requestId)).then(
        ({ data }) => readHandoffRequest(data.data),
        (error) => (failureStatus(error) === 404 ? null : Promise.reject(error)),
      ),

    /** Never throws, since the request expires by itself. */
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

    /**
     * Uses the flavor of `entry` and not of the request, since a request with the wrong flavor must not get a token.
     */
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

    /** Never throws, like `cancelHandoff`. */
    async denyHandoff(requestId: string): Promise<void> {
      settled.add(requestId);
      await api.post(`${pathOf(requestId)}/deny`, {}).catch(() => {});
    },
  };
}

export const mediaServerHandoff = createMediaServerHandoff(apiClient, nativeModules.KinzoServerDiscovery);
