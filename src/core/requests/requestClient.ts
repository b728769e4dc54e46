import { HttpFailure, type HttpFunction, type HttpResponse, httpRequest } from '#/platform/http';

export interface RequestOptions {
  /** The query. Null and undefined values are left out. */
  params?: Readonly<Record<string, string | number | boolean | null | undefined>>;
  headers?: Readonly<Record<string, string>>;
  /** The JSON body of a DELETE. */
  data?: unknown;
  /** In milliseconds. */
  timeout?: number;
  signal?: AbortSignal;
  /** "text" returns the body unparsed, except that of an error. */
  responseType?: 'json' | 'text';
  /** Error statuses don't throw. */
  acceptAnyStatus?: boolean;
  /** Completes even if the page is closed. For small bodies only. */
  outlivesPage?: boolean;
}

export interface ApiResponse<Body = unknown> {
  status: number;
  /** Names in lower case. */
  headers: Readonly<Record<string, string>>;
  data: Body;
}

export type RequestFailureCode =
  'ERR_CANCELED' | 'ECONNABORTED' | 'ERR_NETWORK' | 'ERR_BAD_STATUS' | 'ERR_NOT_SIGNED_IN';

/** The failed request without its headers and body, which contain tokens and passwords. */
export interface FailedRequest {
  method: string;
  baseURL: string;
  url: string;
  requestId?: string;
}

/** Thrown if a request got no response, or one with an error status. */
export class RequestFailure extends Error {
  override name = 'RequestFailure';
  /** Undefined if there was no response. */
  response?: ApiResponse;
  /** The platform's error message for a request without a response. */
  nativeText = '';
  /** The server's TLS certificate is invalid. */
  isUntrusted = false;

  constructor(
    readonly code: RequestFailureCode,
    message: string,
    readonly request: FailedRequest,
  ) {
    super(message);
  }
}

/** Summarizes a failure for the console, without any data that was sent or received. */
export function errorSummary(error: unknown): string {
  if (!(error instanceof RequestFailure)) return error instanceof Error ? error.name : 'unknown';
  if (!error.response) return error.code;
  const { status, data } = error.response;
  const code = typeof data === 'object' && data !== null && 'code' in data ? data.code : undefined;
  return typeof code === 'string' && /^\w{1,60}$/.test(code) ? `http ${status} ${code}` : `http ${status}`;
}

export interface PreparedRequest extends RequestOptions {
  method: string;
  url: string;
  body?: unknown;
}

interface RequestClientSettings {
  baseURL: string;
  headers?: Readonly<Record<string, string>>;
  /** Default in milliseconds. */
  timeout: number;
  http?: HttpFunction;
  /** Whether the response is the server's own, not a proxy's. Others count as a network error. */
  isOwnResponse?(response: ApiResponse, wantsText: boolean): boolean;
}

/** Matches absolute URLs. */
export const ABSOLUTE_URL_PATTERN = /^[a-z][a-z\d+.-]*:\/\//i;

function addressOf(baseURL: string, url: string, params: RequestOptions['params']): string {
  const address = ABSOLUTE_URL_PATTERN.test(url)
    ? url
    : `${baseURL}${url.startsWith('/') || url === '' ? '' : '/'}${url}`;
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(params ?? {})) {
    if (value !== undefined && value !== null) query.append(name, String(value));
  }
  return query.size === 0 ? address : `${address}${address.includes('?') ? '&' : '?'}${query}`;
}

function readBody(response: HttpResponse, responseType: RequestOptions['responseType']): unknown {
  const text = response.text();
  if (responseType === 'text' && response.status < 400) return text;
  try {
    return JSON.parse(text);
  } catch {
    // An error may come as plain text, which is returned unparsed.
    return text;
  }
}

function failureWithoutResponse(error: unknown, request: FailedRequest, timeout: number): RequestFailure {
  if (!(error instanceof HttpFailure)) return new RequestFailure('ERR_NETWORK', 'Network Error', request);
  if (error.kind === 'aborted') return new RequestFailure('ERR_CANCELED', 'canceled', request);
  const timedOut = error.kind === 'timeout' || error.reason === 'timeout';
  const failure = timedOut
    ? new RequestFailure('ECONNABORTED', `timeout of ${timeout}ms exceeded`, request)
    : new RequestFailure('ERR_NETWORK', 'Network Error', request);
  failure.nativeText = error.message;
  failure.isUntrusted = error.reason === 'tls';
  return failure;
}

type SendRequest = (request: PreparedRequest) => Promise<ApiResponse>;

/** Sends and receives JSON. Throws a `RequestFailure` if there is no response or its status isn't 200 to 299. */
export function createSendRequest(settings: RequestClientSettings): SendRequest {
  const { baseURL, headers: ownHeaders, timeout: usualTimeout, http = httpRequest, isOwnResponse } = settings;
  return async (request) => {
    const { method, url, body, params, headers, responseType, acceptAnyStatus, signal, timeout, outlivesPage } =
      request;
    const sentHeaders = { ...ownHeaders, ...headers };
    const requestId = sentHeaders['X-Kinzo-Request'];
    const failed: FailedRequest = { method, baseURL, url, ...(requestId && { requestId }) };
    const timeoutMs = timeout ?? usualTimeout;
    let reply: HttpResponse;
    try {
      reply = await http({
        url: addressOf(baseURL, url, params),
        method,
        headers: sentHeaders,
        timeoutMs,
        ...(body !== undefined && { body: JSON.stringify(body) }),
        ...(signal && { signal }),
        ...(outlivesPage && { outlivesPage }),
      });
    } catch (error) {
      throw failureWithoutResponse(error, failed, timeoutMs);
    }
    const { status } = reply;
    const response: ApiResponse = { status, headers: reply.headers, data: readBody(reply, responseType) };
    if (isOwnResponse?.(response, responseType === 'text') === false) {
      throw new RequestFailure('ERR_NETWORK', 'Network Error', failed);
    }
    if (acceptAnyStatus || (status >= 200 && status < 300)) return response;
    const failure = new RequestFailure('ERR_BAD_STATUS', `Request failed with status code ${status}`, failed);
    failure.response = response;
    throw failure;
  };
}
