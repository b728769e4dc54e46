import { isWebPage } from '#/core/requests/webPage';
import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { HttpFailure, type HttpFunction, type HttpRequest, type HttpResponse } from '#/platform/http';
import { breadcrumbFor, isUnderBase, withoutTrailingSlashes } from '../rules/serverAddresses';
import { type MediaServerStatus, statusFromResult } from '../rules/serverStatus';
import { MediaServerError } from './mediaServerError';

export const PUBLIC_INFO_PATH = '/System/Info/Public';

const MAX_BODY_BYTES = 2 ** 24;
export const REQUEST_TIMEOUT_MS = 10_000;
/** For responses that have to wait until the server's disks have woken up. */
export const DISKS_TIMEOUT_MS = 30_000;
const BYTES_TIMEOUT_MS = 8000;

/** Sent with every request. */
interface MediaServerIdentity {
  device: string;
  deviceId: string;
  version: string;
  token?: string;
}

export interface TransportOptions {
  flavor: MediaServerFlavor;
  base: string;
  identity: MediaServerIdentity;
  userId?: string;
  http: HttpFunction;
  timeoutMs?: number;
  /** Called with the result of each request, and a text for the breadcrumb trail. */
  onStatus?: (status: MediaServerStatus, breadcrumb: string) => void;
}

export type Query = Record<string, string | number | boolean | null | undefined>;

interface CallOptions {
  query?: Query;
  body?: unknown;
  outlivesPage?: boolean;
  timeoutMs?: number;
}

export const apiBaseOf = (flavor: MediaServerFlavor, base: string): string =>
  withoutTrailingSlashes(base) + (flavor === 'emby' ? '/emby' : '');

function authHeader(flavor: MediaServerFlavor, identity: MediaServerIdentity): Record<string, string> {
  const { device, deviceId, version, token } = identity;
  const fields = {
    Client: 'Kinzo',
    Device: device,
    DeviceId: deviceId,
    Version: version,
    ...(token && { Token: token }),
  };
  const pairs = Object.entries(fields).map(([name, value]) => `${name}="${value.replace(/[",]/g, ' ')}"`);
  return { [flavor === 'jellyfin' ? 'Authorization' : 'X-Emby-Authorization']: `MediaBrowser ${pairs.join(', ')}` };
}

/** Returns undefined for an empty body, and the text if it isn't JSON. */
export function parseBody(response: HttpResponse): unknown {
  const text = response.text();
  try {
    return text === '' ? undefined : JSON.parse(text);
  } catch {
    return text;
  }
}

const failureKind = (error: unknown) => (error instanceof HttpFailure ? error.kind : 'network');

/**
 * Redirects on the same host have been followed already. Any other one leads to another host, which must not get the
 * token or the password.
 */
const isRedirectToOtherHost = ({ status, headers }: HttpResponse) =>
  status >= 300 && status < 400 && !!headers.location;

function responseStatus(response: HttpResponse): MediaServerStatus {
  if (isRedirectToOtherHost(response)) return 'FORBIDDEN';
  const status = statusFromResult(response.status);
  return status === 'ONLINE' && isWebPage(response) ? 'OFFLINE' : status;
}

/** Sends requests to one address of a server, checks the responses, and holds the session. */
export class ServerTransport {
  readonly flavor: MediaServerFlavor;
  readonly apiBase: string;
  protected identity: MediaServerIdentity;
  private userId: string | undefined;

  constructor(private readonly options: TransportOptions) {
    this.flavor = options.flavor;
    this.apiBase = apiBaseOf(options.flavor, options.base);
    this.identity = options.identity;
    this.userId = options.userId;
  }

  /** The header with the token, which is never part of a URL. */
  requestHeaders(): Record<string, string> {
    return authHeader(this.flavor, this.identity);
  }

  setSession(token: string | null, userId: string | null): void {
    this.identity = { ...this.identity, token: token ?? undefined };
    this.userId = userId ?? undefined;
  }

  requireUser(): string {
    if (!this.userId || !this.identity.token) throw new MediaServerError('AUTH_REQUIRED');
    return this.userId;
  }

  url(path: string, query: Query = {}): string {
    const pairs = Object.entries(query).flatMap(([name, value]) =>
      value == null || value === '' ? [] : `${encodeURIComponent(name)}=${encodeURIComponent(value)}`,
    );
    return this.apiBase + path + (pairs.length > 0 ? `?${pairs.join('&')}` : '');
  }

  /** Only GET requests are retried: once after a network error, and once more if the server is starting. */
  async call(method: 'GET' | 'POST' | 'DELETE', path: string, options: CallOptions = {}): Promise<unknown> {
    const defaultMs = method === 'GET' ? DISKS_TIMEOUT_MS : REQUEST_TIMEOUT_MS;
    const { query, body, timeoutMs = this.options.timeoutMs ?? defaultMs } = options;
    const isJson = body !== undefined;
    const request: HttpRequest = {
      url: this.url(path, query),
      method,
      headers: {
        Accept: 'application/json',
        ...this.requestHeaders(),
        ...(isJson && { 'Content-Type': 'application/json' }),
      },
      ...(isJson && { body: JSON.stringify(body) }),
      timeoutMs,
      maxBytes: MAX_BODY_BYTES,
      outlivesPage: options.outlivesPage === true,
    };
    const mayRepeat = method === 'GET';
    const response = await this.send(request, mayRepeat).catch((error: MediaServerError) =>
      mayRepeat && error.status === 'STARTING' ? this.send(request, true) : Promise.reject(error),
    );
    this.emitStatus(request.url, 'ONLINE');
    return parseBody(response);
  }

  /** For images and thumbnail files. */
  async fetchBytes(url: string, timeoutMs = BYTES_TIMEOUT_MS): Promise<Uint8Array> {
    if (!isUnderBase(url, this.apiBase)) throw new MediaServerError('FORBIDDEN');
    return (await this.send({ url, headers: this.requestHeaders(), timeoutMs }, false)).body;
  }

  private async send(request: HttpRequest, mayRetry: boolean): Promise<HttpResponse> {
    let response: HttpResponse;
    try {
      response = await this.options.http({ ...request, redirect: 'same-host' });
    } catch (error) {
      if (failureKind(error) === 'too_large') throw new MediaServerError('ERROR');
      if (mayRetry && failureKind(error) === 'network') return this.send(request, false);
      this.emitStatus(request.url, 'OFFLINE');
      throw new MediaServerError('OFFLINE', null, failureKind(error) === 'timeout');
    }
    const status = responseStatus(response);
    if (status === 'ONLINE') return response;
    this.emitStatus(request.url, status);
    throw new MediaServerError(status, response.status);
  }

  private emitStatus(url: string, status: MediaServerStatus): void {
    this.options.onStatus?.(status, breadcrumbFor(url, this.apiBase, status));
  }
}
