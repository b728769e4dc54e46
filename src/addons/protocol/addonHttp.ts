import { HttpFailure, type HttpFunction, type HttpResponse, httpRequest } from '#/platform/http';
import { createAddonTurns } from './addonTurns';

const TRANSIENT_STATUSES = [429, 500, 502, 503, 504, 520, 521, 522, 523, 524];

/** One word for what went wrong: a status such as "503", "too_large", "timeout" or "network". */
export class AddonRequestFailure extends Error {
  override name = 'AddonRequestFailure';
  constructor(
    readonly word: string,
    /** There when the add-on answered with a status of failure. */
    readonly status: number | undefined,
    /** For "timeout" and "network": "dns", "tls", "connect", "reset", "abort", "timeout" or "unknown". */
    readonly detail = 'unknown',
  ) {
    super(`The addon request failed: ${word}`);
  }

  get isCancelled(): boolean {
    return this.detail === 'abort';
  }

  /** The next try may not meet it again. */
  get isTransient(): boolean {
    return this.status === undefined ? this.word !== 'too_large' : TRANSIENT_STATUSES.includes(this.status);
  }
}

/** The word for any failure of an add-on request; "error" when something else than the request failed. */
export const describeAddonFailure = (error: unknown): string =>
  error instanceof AddonRequestFailure ? error.word : 'error';

export const addonFailureDetail = (error: unknown): string =>
  error instanceof AddonRequestFailure ? error.detail : 'unknown';

interface AddonRequest {
  /** The longest silence. */
  timeoutMs: number;
  maxBytes: number;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** Requests with the same name wait for each other when there are many. */
  line?: string;
}

export interface AddonResponse {
  /** The JSON value; the text when it is none. */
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
 * Asks an add-on. Any status but one of success is a failure, and so is an answer over the size cap. `isAnswering` tells
 * whether an answer to the requests of one line is coming in.
 */
export function createAddonHttp(http: HttpFunction = httpRequest): AddonHttp & { isAnswering(line: string): boolean } {
  const { inTurn, isAnswering } = createAddonTurns();
  async function ask(
    url: string,
    { timeoutMs, maxBytes, headers = {}, signal, line = url }: AddonRequest,
  ): Promise<AddonResponse> {
    let response: HttpResponse;
    try {
      response = await inTurn(line, { timeoutMs, signal }, (leftMs, onProgress) =>
        http({ url, headers, maxBytes, timeoutMs: leftMs, onProgress, ...(signal && { signal }) }),
      );
    } catch (error) {
      throw requestFailure(error);
    }
    const { status } = response;
    if (status < 200 || status > 299) throw new AddonRequestFailure(String(status), status);
    return { data: readBody(response), headers: response.headers };
  }
  return Object.assign(ask, { isAnswering });
}
