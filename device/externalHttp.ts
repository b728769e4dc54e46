import {
  type ClientRequest,
  Agent as HttpAgent,
  request as httpRequest,
  type IncomingMessage,
  validateHeaderName,
  validateHeaderValue,
} from 'node:http';
import { Agent as HttpsAgent, request as httpsRequest } from 'node:https';
import { PassThrough, pipeline, type Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import { isUnknownIssuer, trustSystemCertificates } from '../server/systemCertificates.mjs';
import { Cookies } from './cookies';

export interface ExternalRequest {
  url: string;
  /** Defaults to "GET". */
  method?: string;
  headers?: Record<string, string>;
  body?: Uint8Array;
  signal?: AbortSignal;
  /** Maximum idle time before the response begins. Uploading the body isn't idle time. */
  timeoutMs?: number;
  /** Called when the host sends status 102 (Processing). */
  onProcessing?: () => void;
  /** Requests an uncompressed response, whose size is known. */
  plain?: boolean;
  /**
   * "manual" returns redirect responses instead of following them. "same-host" follows them, except to another host or
   * port, which must not get the headers. Defaults to "follow".
   */
  redirect?: 'follow' | 'manual' | 'same-host';
  /** Shared by several requests. Defaults to those of this request's redirects. */
  cookies?: Cookies;
}

export interface ExternalResponse {
  status: number;
  /** The final URL, after redirects. */
  url: string;
  /** Names are in lower case, and the values of repeated headers are joined. */
  headers: Record<string, string>;
  /** Decompressed, unless the request has its own "accept-encoding" header. */
  body: Readable;
}

export type ExternalFailureCause =
  'dns' | 'refused' | 'reset' | 'tls' | 'timeout' | 'address' | 'redirects' | 'unknown';

/** Thrown if there is no response. `message` is the system's, without the URL. */
export class ExternalFailure extends Error {
  override name = 'ExternalFailure';
  constructor(
    readonly reason: ExternalFailureCause,
    message: string,
  ) {
    super(message);
  }
}

const CAUSES: [RegExp, ExternalFailureCause][] = [
  [/ENOTFOUND|EAI_/, 'dns'],
  [/ECONNREFUSED|EHOSTUNREACH|ENETUNREACH/, 'refused'],
  [/ECONNRESET|EPIPE|socket hang up/, 'reset'],
  [/ETIMEDOUT/, 'timeout'],
  [/CERT|TLS|SSL|UNABLE_TO_VERIFY|EPROTO/, 'tls'],
  [/ERR_INVALID_(URL|CHAR|HTTP_TOKEN|PROTOCOL)|ERR_UNESCAPED/, 'address'],
];

export function toExternalFailure(error: unknown): ExternalFailure {
  if (error instanceof ExternalFailure) return error;
  // A host with several IP addresses fails with one error for each.
  const first = error instanceof AggregateError && error.errors.length > 0 ? error.errors[0] : error;
  const { code = '', message = String(first) } = (first ?? {}) as NodeJS.ErrnoException;
  const text = message.startsWith(code) ? message : `${code} ${message}`;
  return new ExternalFailure(CAUSES.find(([pattern]) => pattern.test(text))?.[1] ?? 'unknown', text);
}

/**
 * Aborts with `signal`, or after `ms`. An `AbortSignal.timeout` would be lost to garbage collection if only
 * `AbortSignal.any` refers to it.
 */
export function withTimeout(signal: AbortSignal, ms: number): AbortSignal {
  const timeout = new AbortController();
  setTimeout(() => timeout.abort(), ms).unref();
  return AbortSignal.any([signal, timeout.signal]);
}

const MAX_REDIRECTS = 20;
/** Node's default is 16 KB, and browsers allow 256 KB. */
const MAX_HEADER_BYTES = 64 * 1024;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

const createAgents = (timeout: number) => ({
  'http:': new HttpAgent({ keepAlive: true, maxFreeSockets: 64, timeout }),
  'https:': new HttpsAgent({ keepAlive: true, maxFreeSockets: 64, timeout }),
});
const RETRYABLE_METHODS = new Set(['GET', 'HEAD']);
const agents = createAgents(30_000);
/**
 * For methods that aren't safe to retry. Closes idle connections early, since a request would be lost if the host
 * closed its connection at the same moment.
 */
const agentsWithoutRetry = createAgents(1000);

/**
 * Node.js gives each IP address of a host at most 500 ms to connect, except the last. On a slow line, all fail if the
 * last is an IPv6 address and there is no IPv6. The request is then sent again, with this limit.
 */
const SLOW_CONNECT_MS = 3000;

/** Listing the certificates takes up to a minute on some Macs. */
const TRUST_TIMEOUT_MS = 60_000;

/** Authentication headers of media servers and add-ons. */
const CREDENTIALS = /^(authorization|cookie|proxy-authorization|x-emby-.*|x-mediabrowser-.*|x-api-key|x-auth-.*)$/i;

/** Headers for a redirect to another host, without credentials. */
export function headersForOtherHost(headers: Record<string, string>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).filter(([name]) => !CREDENTIALS.test(name) && name.toLowerCase() !== 'host'),
  );
}

function hasHeader(headers: Record<string, string>, wanted: string): boolean {
  return Object.keys(headers).some((name) => name.toLowerCase() === wanted);
}

/** Add-ons specify headers for their films. Invalid ones are omitted, so that they don't prevent playback. */
function isValidHeader([name, value]: [string, string]): boolean {
  try {
    validateHeaderName(name);
    validateHeaderValue(name, value);
    return true;
  } catch {
    return false;
  }
}

/** Hosts may count a connection toward their limit for this long after it has closed. */
const NOTICED_AFTER_MS = 6000;
/**
 * Connections that load files, by host: how many the host may count toward its limit, how many are open, and the most
 * that were open at once. A host's entry is deleted when none counts any more.
 */
const fileConnections = new Map<string, { counted: number; open: number; maxOpen: number }>();

function changeCounted(host: string, change: 1 | -1) {
  const connections = fileConnections.get(host) ?? { counted: 0, open: 0, maxOpen: 0 };
  connections.counted += change;
  if (connections.counted > 0) fileConnections.set(host, connections);
  else fileConnections.delete(host);
  return connections;
}

function countUntilClosed(host: string, body: Readable): void {
  const connections = changeCounted(host, 1);
  connections.maxOpen = Math.max(connections.maxOpen, ++connections.open);
  body.once('close', () => {
    connections.open--;
    setTimeout(() => changeCounted(host, -1), NOTICED_AFTER_MS).unref();
  });
}

/**
 * Whether Kinzo's connections may have reached the host's limit: whether the host may count at least as many as it has
 * allowed at once.
 */
export function mayBeAtLimit(address: string): boolean {
  const connections = fileConnections.get(new URL(address).host);
  return connections !== undefined && connections.counted >= connections.maxOpen;
}

/** Sends a request to any host, with any headers. Resolves for every HTTP status. `ip` is that of the responding host. */
export async function fetchExternal(request: ExternalRequest): Promise<ExternalResponse & { ip: string }> {
  let { url, method = 'GET', body } = request;
  const { cookies = new Cookies() } = request;
  let headers = Object.fromEntries(Object.entries(request.headers ?? {}).filter(isValidHeader));
  const unpack = !hasHeader(headers, 'accept-encoding');
  const isFile = request.plain || hasHeader(headers, 'range');
  // Not "deflate", which some hosts send without the header that `createInflate` needs.
  if (unpack) headers = { ...headers, 'accept-encoding': isFile ? 'identity' : 'gzip, br' };
  for (let hops = 0; ; hops++) {
    const target = parseAddress(url);
    const ask = (cookie = '') => {
      const isSent = cookie !== '' && isValidHeader(['cookie', cookie]);
      return send(target, method, isSent ? { ...headers, cookie } : headers, body, request);
    };
    if (isFile) changeCounted(target.host, 1);
    const asked = hasHeader(headers, 'cookie') ? ask() : cookies.request(target.origin, ask);
    const response = await asked.finally(() => isFile && changeCounted(target.host, -1));
    const status = response.statusCode ?? 0;
    const received = response.headers;
    // The URL may contain unencoded bytes, each of which Node.js returns as a letter.
    received.location = received.location?.replace(/[\x80-\xff]/g, (byte) => `%${byte.charCodeAt(0).toString(16)}`);
    const next = REDIRECTS.has(status) && received.location ? resolveAddress(received.location, url) : null;
    if (next?.href === target.href) cookies.requiredBy.add(target.origin);
    const elsewhere = next !== null && hostAndPort(next) !== hostAndPort(target);
    if (status === 206 || (status === 200 && request.plain)) countUntilClosed(target.host, response);
    if (!next || request.redirect === 'manual' || (request.redirect === 'same-host' && elsewhere)) {
      return {
        status,
        url: target.href,
        // Node prefixes an IPv4 address if the URL has its IPv6 form.
        ip: (response.socket.remoteAddress ?? '').replace(/^::ffff:/, ''),
        headers: plainHeaders(response, unpack),
        body: bodyOf(response, method, unpack),
      };
    }
    response.destroy();
    if (hops === MAX_REDIRECTS) throw new ExternalFailure('redirects', 'Too many redirects');
    if (elsewhere) headers = headersForOtherHost(headers);
    if (status === 303 || (status < 303 && method === 'POST')) {
      method = method === 'HEAD' ? 'HEAD' : 'GET';
      body = undefined;
      headers = Object.fromEntries(Object.entries(headers).filter(([name]) => !/^content-/i.test(name)));
    }
    url = next.href;
  }
}

function hostAndPort(url: URL): string {
  return `${url.hostname}:${url.port || (url.protocol === 'https:' ? 443 : 80)}`;
}

function resolveAddress(text: string, base?: string): URL | null {
  return URL.canParse(text, base) ? new URL(text, base) : null;
}

function parseAddress(text: string): URL {
  const url = resolveAddress(text);
  if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:')) {
    throw new ExternalFailure('address', 'Only http and https addresses are asked');
  }
  return url;
}

function send(
  url: URL,
  method: string,
  headers: Record<string, string>,
  body: Uint8Array | undefined,
  { signal, timeoutMs, onProcessing }: ExternalRequest,
): Promise<IncomingMessage> {
  const protocol = url.protocol === 'https:' ? 'https:' : 'http:';
  const isRetryable = RETRYABLE_METHODS.has(method.toUpperCase());
  let connectMs: number | undefined;
  const attempt = () =>
    new Promise<IncomingMessage>((resolve, reject) => {
      let sent: ClientRequest;
      try {
        signal?.throwIfAborted();
        sent = (protocol === 'https:' ? httpsRequest : httpRequest)(url, {
          method,
          headers: { accept: '*/*', ...headers, ...(body ? { 'content-length': String(body.byteLength) } : {}) },
          agent: (isRetryable ? agents : agentsWithoutRetry)[protocol],
          // Accepts more of what browsers accept, such as line breaks in a header, or a length in addition to chunks.
          insecureHTTPParser: true,
          maxHeaderSize: MAX_HEADER_BYTES,
          ...(timeoutMs && { timeout: timeoutMs }),
          ...(connectMs && { autoSelectFamilyAttemptTimeout: connectMs }),
        });
      } catch (error) {
        return reject(error);
      }
      // Doesn't use the request's `signal` option: if aborted just as the last byte is read, Node would return the
      // broken connection to the pool, and its unhandled error would end the process.
      let underWay: ClientRequest | IncomingMessage = sent;
      const giveUp = () => underWay.destroy(new Error('The request was given up'));
      const forget = () => signal?.removeEventListener('abort', giveUp);
      signal?.addEventListener('abort', giveUp);
      sent.on('information', ({ statusCode }) => statusCode === 102 && onProcessing?.());
      sent.on('timeout', () => {
        if (timeoutMs && underWay === sent) sent.destroy(new ExternalFailure('timeout', `Nothing for ${timeoutMs} ms`));
      });
      sent.once('response', (response) => {
        if ((response.statusCode ?? 0) < 200) return void response.destroy();
        underWay = response.once('close', forget);
        resolve(response);
      });
      sent.once('close', () => {
        if (underWay !== sent) return;
        forget();
        reject(new ExternalFailure('unknown', 'The host gave no answer that can be read'));
      });
      sent.on('error', (error) => {
        // The host may have closed a pooled connection just as it was reused. It may also have processed the request,
        // so only safe methods are retried.
        const stale = isRetryable && sent.reusedSocket && (error as NodeJS.ErrnoException).code === 'ECONNRESET';
        reject(stale && !signal?.aborted ? new StaleConnection() : error);
      });
      sent.end(body);
    });
  const began = performance.now();
  return attempt()
    .catch((error) => {
      if (error instanceof StaleConnection) return attempt();
      throw error;
    })
    .catch((error) => {
      const isAnyLate = error instanceof AggregateError && error.errors.some(({ code }) => code === 'ETIMEDOUT');
      // After a longer time, the system itself has given up: the host is off.
      if (!isAnyLate || performance.now() - began > SLOW_CONNECT_MS) throw error;
      connectMs = SLOW_CONNECT_MS;
      return attempt();
    })
    .catch(async (error) => {
      if (!isUnknownIssuer(error.code)) throw error;
      const timeout = wait(timeoutMs ?? TRUST_TIMEOUT_MS, false, { signal, ref: false }).catch(() => false);
      if (!(await Promise.race([trustSystemCertificates(), timeout]))) throw error;
      return attempt();
    })
    .catch((error) => {
      throw toExternalFailure(error);
    });
}

class StaleConnection extends Error {}

/** Headers that only apply to a single connection. */
const CONNECTION_HEADERS = new Set(['connection', 'keep-alive', 'transfer-encoding', 'upgrade', 'proxy-authenticate']);

function plainHeaders(response: IncomingMessage, unpack: boolean): Record<string, string> {
  const packed = unpack && response.headers['content-encoding'];
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(response.headers)) {
    if (value === undefined || CONNECTION_HEADERS.has(name)) continue;
    if (packed && (name === 'content-encoding' || name === 'content-length')) continue;
    // The chunks count. With a wrong length, the browser would read the rest as the companion's next response.
    if (name === 'content-length' && response.headers['transfer-encoding']) continue;
    // Node refuses to pass on control characters.
    headers[name] = [value]
      .flat()
      .join(', ')
      .replace(/[^\t -~\x80-\xff]/g, '');
  }
  return headers;
}

function bodyOf(response: IncomingMessage, method: string, unpack: boolean): Readable {
  const encoding = unpack ? (response.headers['content-encoding'] ?? '').trim().toLowerCase() : '';
  const decoder =
    encoding === 'gzip' || encoding === 'x-gzip'
      ? createGunzip()
      : encoding === 'deflate'
        ? createInflate()
        : encoding === 'br'
          ? createBrotliDecompress()
          : null;
  if (!decoder || method === 'HEAD') return response;
  // Some empty responses have a "content-encoding", but a decoder would fail without data.
  if (response.statusCode === 204 || response.statusCode === 304 || response.headers['content-length'] === '0')
    return response;
  return pipeline(response, decoder, new PassThrough(), () => {});
}
