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
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';

export interface ExternalRequest {
  url: string;
  /** "GET" when absent. */
  method?: string;
  headers?: Record<string, string>;
  body?: Uint8Array;
  signal?: AbortSignal;
  /** The longest silence until the answer begins. While the body still goes up there is none. */
  timeoutMs?: number;
  /** The host says that it is still at work on its answer (102 Processing). */
  onProcessing?: () => void;
  /** Asks the host for the bytes as they are, so that their number is known. */
  plain?: boolean;
  /**
   * "manual" hands back the redirecting answer itself; "same-host" does so only when it leads to another
   * host or port, for requests whose headers no other host may see. "follow" when absent.
   */
  redirect?: 'follow' | 'manual' | 'same-host';
}

export interface ExternalResponse {
  status: number;
  /** The address that answered, after redirects. */
  url: string;
  /** Names in lower case; a name that came several times has its values joined. */
  headers: Record<string, string>;
  /** Unpacked, unless the request itself named the encodings that it takes. */
  body: Readable;
}

export type ExternalCause = 'dns' | 'refused' | 'reset' | 'tls' | 'timeout' | 'address' | 'redirects' | 'unknown';

/** No answer. Its message is the system's own, without the address. */
export class ExternalFailure extends Error {
  override name = 'ExternalFailure';
  constructor(
    readonly reason: ExternalCause,
    message: string,
  ) {
    super(message);
  }
}

const CAUSES: [RegExp, ExternalCause][] = [
  [/ENOTFOUND|EAI_/, 'dns'],
  [/ECONNREFUSED|EHOSTUNREACH|ENETUNREACH/, 'refused'],
  [/ECONNRESET|EPIPE|socket hang up/, 'reset'],
  [/ETIMEDOUT/, 'timeout'],
  [/CERT|TLS|SSL|UNABLE_TO_VERIFY|EPROTO/, 'tls'],
  [/ERR_INVALID_(URL|CHAR|HTTP_TOKEN|PROTOCOL)|ERR_UNESCAPED/, 'address'],
];

export function externalFailure(error: unknown): ExternalFailure {
  if (error instanceof ExternalFailure) return error;
  // A host with several addresses fails with one error for each.
  const first = error instanceof AggregateError && error.errors.length > 0 ? error.errors[0] : error;
  const { code = '', message = String(first) } = (first ?? {}) as NodeJS.ErrnoException;
  const text = message.startsWith(code) ? message : `${code} ${message}`;
  return new ExternalFailure(CAUSES.find(([pattern]) => pattern.test(text))?.[1] ?? 'unknown', text);
}

/** Aborts with `signal`, or after `ms`. Garbage collection loses an `AbortSignal.timeout` that only `AbortSignal.any` refers to. */
export function withTimeout(signal: AbortSignal, ms: number): AbortSignal {
  const timeout = new AbortController();
  setTimeout(() => timeout.abort(), ms).unref();
  return AbortSignal.any([signal, timeout.signal]);
}

const MAX_REDIRECTS = 20;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

const keepFor = (timeout: number) => ({
  'http:': new HttpAgent({ keepAlive: true, maxFreeSockets: 64, timeout }),
  'https:': new HttpsAgent({ keepAlive: true, maxFreeSockets: 64, timeout }),
});
/** Requests that can be sent twice without harm. */
const REPEATABLE = new Set(['GET', 'HEAD']);
const agents = keepFor(30_000);
/** For all others: a host closes no connection that soon, so none is lost by being sent just as that happens. */
const agentsForChanges = keepFor(1000);

/** Headers that prove who the user is, in all spellings that media servers and add-ons take. */
const CREDENTIALS = /^(authorization|cookie|proxy-authorization|x-emby-.*|x-mediabrowser-.*|x-api-key|x-auth-.*)$/i;

/** The headers for a request that goes on to another host: what proves who the user is stays behind. */
export function headersForOtherHost(headers: Record<string, string>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).filter(([name]) => !CREDENTIALS.test(name) && name.toLowerCase() !== 'host'),
  );
}

function hasHeader(headers: Record<string, string>, wanted: string): boolean {
  return Object.keys(headers).some((name) => name.toLowerCase() === wanted);
}

/** Add-ons name headers for their films, and one that no request can carry must not keep a film from playing. */
function canBeSent([name, value]: [string, string]): boolean {
  try {
    validateHeaderName(name);
    validateHeaderValue(name, value);
    return true;
  } catch {
    return false;
  }
}

/** A host that allows one connection may take seconds to notice that the last one has ended. */
const NOTICED_AFTER_MS = 6000;
/** When each host last began or ended to send a file, or a part of one. */
const filesSentAt = new Map<string, number>();

function noteFile(host: string, body: Readable): void {
  const note = () => void filesSentAt.set(host, performance.now());
  note();
  body.once('close', note);
}

/** Whether a refusal may be for the connection that we have just had there. */
export const hasJustSentFile = (address: string): boolean =>
  performance.now() - (filesSentAt.get(new URL(address).host) ?? Number.NEGATIVE_INFINITY) < NOTICED_AFTER_MS;

/** Asks any host, with any headers, over kept connections. An answer of any status is an answer. */
export async function fetchExternal(request: ExternalRequest): Promise<ExternalResponse> {
  let { url, method = 'GET', body } = request;
  let headers = Object.fromEntries(Object.entries(request.headers ?? {}).filter(canBeSent));
  const unpack = !hasHeader(headers, 'accept-encoding');
  if (unpack) {
    const plain = request.plain || hasHeader(headers, 'range');
    headers = { ...headers, 'accept-encoding': plain ? 'identity' : 'gzip, deflate, br' };
  }
  for (let hops = 0; ; hops++) {
    const target = parseAddress(url);
    const response = await send(target, method, headers, body, request);
    const status = response.statusCode ?? 0;
    const next =
      REDIRECTS.has(status) && response.headers.location ? resolveAddress(response.headers.location, url) : null;
    const elsewhere = next !== null && hostAndPort(next) !== hostAndPort(target);
    if (status === 206 || (status === 200 && request.plain)) noteFile(target.host, response);
    if (!next || request.redirect === 'manual' || (request.redirect === 'same-host' && elsewhere)) {
      return {
        status,
        url: target.href,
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
  const isRepeatable = REPEATABLE.has(method.toUpperCase());
  const once = () =>
    new Promise<IncomingMessage>((resolve, reject) => {
      let sent: ClientRequest;
      try {
        signal?.throwIfAborted();
        sent = (protocol === 'https:' ? httpsRequest : httpRequest)(url, {
          method,
          headers: { accept: '*/*', ...headers, ...(body ? { 'content-length': String(body.byteLength) } : {}) },
          agent: (isRepeatable ? agents : agentsForChanges)[protocol],
          ...(timeoutMs && { timeout: timeoutMs }),
        });
      } catch (error) {
        return reject(error);
      }
      // Not through the request's own signal: given up just as its last byte is read, a request hands its broken
      // connection back to be kept, where nobody hears of the failure, and that ends the process.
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
        // The other side may have closed a kept connection just as it was taken again, or have done all that was asked.
        const stale = isRepeatable && sent.reusedSocket && (error as NodeJS.ErrnoException).code === 'ECONNRESET';
        reject(stale && !signal?.aborted ? new StaleConnection() : error);
      });
      sent.end(body);
    });
  return once()
    .catch((error) => (error instanceof StaleConnection ? once() : Promise.reject(error)))
    .catch((error) => Promise.reject(externalFailure(error)));
}

class StaleConnection extends Error {}

/** Headers that belong to one connection and are made anew for the next one. */
const CONNECTION_HEADERS = new Set(['connection', 'keep-alive', 'transfer-encoding', 'upgrade', 'proxy-authenticate']);

function plainHeaders(response: IncomingMessage, unpack: boolean): Record<string, string> {
  const packed = unpack && response.headers['content-encoding'];
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(response.headers)) {
    if (value === undefined || CONNECTION_HEADERS.has(name)) continue;
    if (packed && (name === 'content-encoding' || name === 'content-length')) continue;
    headers[name] = Array.isArray(value) ? value.join(', ') : value;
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
  // An answer without a body still names its encoding at times; that is an empty body, not a broken one.
  if (response.statusCode === 204 || response.statusCode === 304 || response.headers['content-length'] === '0')
    return response;
  return pipeline(response, decoder, new PassThrough(), () => {});
}
