import { HttpFailure, type HttpFunction, type HttpResponse, httpRequest } from '#/platform/http';
import { createRequestQueues } from './requestQueues';

const TRANSIENT_STATUSES = [429, 500, 502, 503, 504, 520, 521, 522, 523, 524];

/** `code` is a status such as "503", or for instance "too_large", "timeout" or "network". */
export class AddonRequestFailure extends Error {
  override name = 'AddonRequestFailure';
  constructor(
    readonly code: string,
    /** Set if the add-on responded with an error status. */
    readonly status: number | undefined,
    /** For "timeout" and "network": "dns", "tls", "connect", "reset", "abort", "timeout" or "unknown". */
    readonly detail = 'unknown',
  ) {
    super(`The addon request failed: ${code}`);
  }

  get isCancelled(): boolean {
    return this.detail === 'abort';
  }

  /** Whether a retry may succeed. */
  get isTransient(): boolean {
    return this.status === undefined ? this.code !== 'too_large' : TRANSIENT_STATUSES.includes(this.status);
  }
}

/** Returns "error" if something other than the request failed. */
export const describeAddonFailure = (error: unknown): string =>
  error instanceof AddonRequestFailure ? error.code : 'error';

export const addonFailureDetail = (error: unknown): string =>
  error instanceof AddonRequestFailure ? error.detail : 'unknown';

interface AddonRequest {
  /** Maximum time without any data. */
  timeoutMs: number;
  maxBytes: number;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** Requests in the same queue wait for each other if there are many. Defaults to the URL. */
  queue?: string;
}

export interface AddonResponse {
  /** The parsed JSON, or the text if it isn't JSON. */
  data: unknown;
  headers: Readonly<Record<string, string>>;
}

export type AddonHttp = (url: string, request: AddonRequest) => Promise<AddonResponse>;

const DETAILS: Readonly<Record<string, string>> = {
  dns: 'dns',
  refused: 'connect',
  reset: 'reset',
  tls: 'tls',
  timeout: 'timeout',
};

function requestFailure(error: unknown): AddonRequestFailure {
  if (!(error instanceof HttpFailure)) return new AddonRequestFailure('network', undefined);
  const { kind, reason } = error;
  if (kind === 'aborted') return new AddonRequestFailure('network', undefined, 'abort');
  if (kind === 'too_large') return new AddonRequestFailure('too_large', undefined);
  const isTimeout = kind === 'timeout' || reason === 'timeout';
  return new AddonRequestFailure(
    isTimeout ? 'timeout' : 'network',
    undefined,
    isTimeout ? 'timeout' : (DETAILS[reason] ?? 'unknown'),
  );
}

function readBody(response: HttpResponse): unknown {
  const text = response.text();
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/**
 * Sends requests to add-ons. Throws on error statuses, and on responses above `maxBytes`. `isReceiving` tells whether a
 * response in a queue is arriving right now.
 */
export function createAddonHttp(http: HttpFunction = httpRequest): AddonHttp & { isReceiving(queue: string): boolean } {
  const { enqueue, isReceiving } = createRequestQueues();
  async function request(
    url: string,
    { timeoutMs, maxBytes, headers = {}, signal, queue = url }: AddonRequest,
  ): Promise<AddonResponse> {
    let response: HttpResponse;
    try {
      response = await enqueue(queue, { timeoutMs, signal }, (leftMs, onProgress) =>
        http({ url, headers, maxBytes, timeoutMs: leftMs, onProgress, ...(signal && { signal }) }),
      );
    } catch (error) {
      throw requestFailure(error);
    }
    const { status } = response;
    if (status < 200 || status > 299) throw new AddonRequestFailure(String(status), status);
    return { data: readBody(response), headers: response.headers };
  }
  return Object.assign(request, { isReceiving });
}
