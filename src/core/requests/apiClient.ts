import { API_BASE_URL } from '#/core/constants';
import { getOrCreateSyncDeviceId } from '#/core/deviceId';
import { serverProfileId } from '#/core/session/guestProfile';
import { clientHeaders, type TokenStore, tokenStore } from '#/core/session/tokenStore';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { localizeApiError } from '#/i18n/localizeApiError';
import { deviceInfo } from '#/platform/device/deviceInfo';
import type { HttpFunction } from '#/platform/http';
import { requiresAccountAuth, unauthenticatedCallDecision } from './accountPaths';
import { noResponseText } from './apiErrorMessage';
import { isProxyError, newRequestId, reportApiFailure, shouldRetryTransient } from './apiFailure';
import { backendOnline } from './backendOnline';
import { isBackendResponse } from './backendResponse';
import { notifyActiveProfileGone, shouldDropActiveProfile } from './profileGone';
import {
  ABSOLUTE_URL_PATTERN,
  type ApiResponse,
  createSendRequest,
  type PreparedRequest,
  RequestFailure,
  type RequestOptions,
} from './requestClient';
import { TRANSIENT_RETRY_MS } from './retryDelays';

const NOT_SIGNED_IN_CODE = 'ERR_NOT_SIGNED_IN';
const TIMEOUT_MS = 30_000;

/** A response body of the backend. Callers validate `data`. */
export interface ApiEnvelope<Payload = unknown> {
  data?: Payload;
  success?: boolean;
  error?: string;
  message?: string;
  code?: string;
  messageKey?: string;
  [other: string]: unknown;
}

export interface ApiRequestOptions extends Omit<RequestOptions, 'responseType'> {
  /** Set this if the request is safe to send twice. It is then repeated once after a gateway error or no response. */
  idempotentRetry?: boolean;
  /** Set this if the path contains a profile id. A 404 is then about that profile, which may not be the active one. */
  namesProfile?: boolean;
}

export interface ApiClient {
  get<Payload = unknown>(path: string, options?: ApiRequestOptions): Promise<ApiResponse<ApiEnvelope<Payload>>>;
  post<Payload = unknown>(path: string, body?: unknown, options?: ApiRequestOptions): ApiResult<Payload>;
  put<Payload = unknown>(path: string, body?: unknown, options?: ApiRequestOptions): ApiResult<Payload>;
  patch<Payload = unknown>(path: string, body?: unknown, options?: ApiRequestOptions): ApiResult<Payload>;
  delete<Payload = unknown>(path: string, options?: ApiRequestOptions): ApiResult<Payload>;
  /** Returns the body unparsed. */
  getText(path: string, options?: ApiRequestOptions): Promise<ApiResponse<string>>;
}

type ApiResult<Payload> = Promise<ApiResponse<ApiEnvelope<Payload>>>;

interface ApiClientServices {
  baseURL: string;
  tokens: TokenStore;
  storage: KeyValueStorage;
  appVersion?: string;
  http?: HttpFunction;
  reportFailure(failure: RequestFailure): void;
  onProfileGone(profileId: string, url: string): void;
  /** `wasAnswered` is also true if the backend responded with an error. */
  onRequestEnd?(wasAnswered: boolean): void;
}

/** A request with its state across retries. */
interface Call {
  request: PreparedRequest;
  idempotent: boolean;
  namesProfile: boolean;
  session: number;
  sentToken: string | null;
  wasRetried: boolean;
  hasRefreshed: boolean;
}

/**
 * Sends requests to the backend. A failed request is retried once if that may help. If it still fails, the error is
 * reported, its message is translated, and `onProfileGone` is called if the active profile no longer exists. After a
 * 401, the failed requests share one token refresh and are sent again.
 *
 * A request belongs to the session in which it was made. It isn't retried after a sign-out or another sign-in, since
 * it would send the old account's data as the new user.
 */
export function createApiClient(services: ApiClientServices): ApiClient {
  const { baseURL, tokens, storage, appVersion, http, reportFailure, onProfileGone, onRequestEnd } = services;
  const send = createSendRequest({
    baseURL,
    headers: clientHeaders(appVersion),
    timeout: TIMEOUT_MS,
    isOwnResponse: isBackendResponse,
    ...(http && { http }),
  });
  /** The token refresh after a 401 response. If it fails, all requests that wait for it throw `cause`. */
  let refresh: { token: Promise<string | null>; cause: RequestFailure } | null = null;

  const isCurrent = (call: Call) => call.session === tokens.currentSession();

  const notSignedIn = ({ request: { method, url } }: Call, message = 'Not signed in') =>
    new RequestFailure(NOT_SIGNED_IN_CODE, message, { method, baseURL, url });

  async function tokenFor(call: Call): Promise<string | null> {
    const held = tokens.getAccessToken();
    if (held) return held;
    const decision = unauthenticatedCallDecision(call.request.url, false, await tokens.hasStoredSession());
    if (decision === 'send') return tokens.getAccessToken();
    const restored = decision === 'restore-then-send' ? await tokens.tryRefreshToken() : null;
    if (restored || !requiresAccountAuth(call.request.url)) return restored;
    // If the session is still stored, the backend hasn't refused it, but couldn't be reached.
    throw (await tokens.hasStoredSession())
      ? notSignedIn(call, noResponseText(tokens.refreshFailure()))
      : notSignedIn(call);
  }

  async function sendOnce(call: Call): Promise<ApiResponse> {
    // Read first, since another profile may be chosen while the session is renewed.
    const profileId = serverProfileId(storage.getItem('activeProfileId'));
    call.sentToken = await tokenFor(call);
    if (!isCurrent(call)) throw notSignedIn(call);
    const headers: Record<string, string> = {
      ...(profileId && { 'X-Profile-Id': profileId }),
      'X-Kinzo-Request': newRequestId(),
      ...call.request.headers,
      'X-Device-Id': getOrCreateSyncDeviceId(storage),
    };
    // Retries keep the request id and the profile.
    call.request.headers = headers;
    return send({
      ...call.request,
      headers: { ...headers, ...(call.sentToken && { Authorization: `Bearer ${call.sentToken}` }) },
    });
  }

  async function attempt(call: Call): Promise<ApiResponse> {
    try {
      const response = await sendOnce(call);
      onRequestEnd?.(true);
      return response;
    } catch (error) {
      if (!(error instanceof RequestFailure)) throw error;
      const { response, code } = error;
      if (response) onRequestEnd?.(!isProxyError(response));
      else if (code === 'ERR_NETWORK' || code === 'ECONNABORTED') onRequestEnd?.(false);
      return afterFailure(call, error);
    }
  }

  async function afterFailure(call: Call, failure: RequestFailure): Promise<ApiResponse> {
    const { request } = call;
    const { response, code } = failure;
    if (code === 'ERR_CANCELED' || code === NOT_SIGNED_IN_CODE) throw failure;
    if (shouldRetryTransient(request.method, response?.status, call.wasRetried, { idempotent: call.idempotent })) {
      call.wasRetried = true;
      await new Promise((resolve) => setTimeout(resolve, TRANSIENT_RETRY_MS));
      if (!isCurrent(call)) throw failure;
      return attempt(call);
    }
    reportFailure(failure);
    // For callers, a proxy without a backend is the same as a lost connection.
    if (response && isProxyError(response)) throw new RequestFailure('ERR_NETWORK', 'Network Error', failure.request);
    if (response) {
      response.data = localizeApiError(response.data);
      // The header may name the active profile even if the request is for another one, named in its query or body.
      const named = request.params?.profileId ?? asRecord(request.body).profileId;
      const sentProfileId = typeof named === 'string' ? named : request.headers?.['X-Profile-Id'];
      const activeProfileId = storage.getItem('activeProfileId');
      if (
        sentProfileId &&
        !call.namesProfile &&
        shouldDropActiveProfile(response.status, response.data, sentProfileId, activeProfileId) &&
        isCurrent(call)
      ) {
        onProfileGone(sentProfileId, request.url);
      }
    }
    return refreshAndRetry(call, failure);
  }

  async function refreshAndRetry(call: Call, failure: RequestFailure): Promise<ApiResponse> {
    if (failure.response?.status !== 401 || call.hasRefreshed || !isCurrent(call)) throw failure;
    const held = tokens.getAccessToken();
    // The token was renewed while this request was running, so it is repeated with the new one.
    if (held && held !== call.sentToken) return attempt(call);
    if (refresh) {
      const { token, cause } = refresh;
      if (!(await token) || !isCurrent(call)) throw cause;
      return attempt(call);
    }
    call.hasRefreshed = true;
    const own = { token: tokens.tryRefreshToken(), cause: failure };
    refresh = own;
    const token = await own.token.finally(() => {
      refresh = null;
    });
    if (!token || !isCurrent(call)) throw failure;
    return attempt(call);
  }

  async function request<Body>(
    method: string,
    url: string,
    body: unknown,
    options: ApiRequestOptions & RequestOptions,
  ): Promise<ApiResponse<Body>> {
    if (ABSOLUTE_URL_PATTERN.test(url)) throw new TypeError('The account backend takes paths, not addresses');
    const { idempotentRetry = false, namesProfile = false, data, ...rest } = options;
    const sentBody = body ?? data;
    const response = await attempt({
      request: { ...rest, method, url, ...(sentBody !== undefined && { body: sentBody }) },
      idempotent: idempotentRetry,
      namesProfile,
      session: tokens.currentSession(),
      sentToken: null,
      wasRetried: false,
      hasRefreshed: false,
    });
    return response as ApiResponse<Body>;
  }

  async function requestEnvelope<Payload>(
    method: string,
    url: string,
    body: unknown,
    options: ApiRequestOptions = {},
  ): ApiResult<Payload> {
    const response = await request<ApiEnvelope<Payload> | ''>(method, url, body, options);
    return { ...response, data: response.data || {} };
  }

  return {
    get: (path, options) => requestEnvelope('GET', path, undefined, options),
    post: (path, body, options) => requestEnvelope('POST', path, body, options),
    put: (path, body, options) => requestEnvelope('PUT', path, body, options),
    patch: (path, body, options) => requestEnvelope('PATCH', path, body, options),
    delete: (path, options) => requestEnvelope('DELETE', path, undefined, options),
    getText: (path, options) => request<string>('GET', path, undefined, { ...options, responseType: 'text' }),
  };
}

export const apiClient = createApiClient({
  baseURL: API_BASE_URL,
  tokens: tokenStore,
  storage,
  appVersion: deviceInfo.appVersion,
  reportFailure: reportApiFailure,
  onProfileGone: notifyActiveProfileGone,
  onRequestEnd: backendOnline.noteRequest,
});
