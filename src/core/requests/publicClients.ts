import { CINEMETA_BASE_URL } from '#/core/constants';
import { type ApiResponse, createSendRequest, type RequestOptions } from './requestClient';

const TIMEOUT_MS = 15_000;

export interface PublicClient {
  get(path: string, options?: RequestOptions): Promise<ApiResponse>;
}

/** For add-ons: sends no account headers, doesn't retry and reports no failures. */
function createAddonClient(baseURL: string, headers: Readonly<Record<string, string>> = {}): PublicClient {
  const send = createSendRequest({ baseURL, headers, timeout: TIMEOUT_MS });
  return { get: (url, options) => send({ ...options, method: 'GET', url }) };
}

export const cinemetaClient = createAddonClient(CINEMETA_BASE_URL);
