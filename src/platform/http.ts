import { fetchCompanion } from './launch';
import { streamChunks } from './transfers/streamChunks';

export interface HttpRequest {
  url: string;
  /** Defaults to "GET". */
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array<ArrayBuffer>;
  /**
   * Longest time without data: until the response starts, and with `httpRequest` also while its body arrives. The
   * request as a whole may take longer.
   */
  timeoutMs?: number;
  signal?: AbortSignal;
  /** The request fails if the response body is larger. */
  maxBytes?: number;
  /**
   * "manual" returns a redirect response itself; "same-host" does so only if it leads to another host or port.
   * Credentials are never sent to another host.
   */
  redirect?: 'follow' | 'manual' | 'same-host';
  /** Completes the request even if the page is closed meanwhile. For small requests only. */
  outlivesPage?: boolean;
  /** Called when the response starts and for each chunk of its body. */
  onProgress?: () => void;
}

export interface HttpHead {
  status: number;
  /** The final URL, after redirects. */
  url: string;
  /** Names in lower case. */
  headers: Record<string, string>;
}

export interface HttpResponse extends HttpHead {
  body: Uint8Array<ArrayBuffer>;
  text(): string;
}

/** A response whose body is still arriving. It must be read to its end or closed. */
export interface OpenHttpResponse extends HttpHead {
  /** The IP address of the host that responded. */
  ip: string;
  chunks: AsyncIterable<Uint8Array<ArrayBuffer>>;
  close(): void;
}

type HttpFailureKind = 'timeout' | 'too_large' | 'network' | 'aborted';

/** There was no response, or its body was incomplete. Error statuses such as 404 don't throw. */
export class HttpFailure extends Error {
  override name = 'HttpFailure';
  constructor(
    readonly kind: HttpFailureKind,
    message: string,
    /** If `kind` is "network": "dns", "refused", "reset", "tls", "timeout", "address", "redirects" or "unknown". */
    readonly reason = 'unknown',
  ) {
    super(message);
  }
}

/** The timeout restarts each time this many bytes have arrived, which even a very slow connection achieves. */
const MIN_BYTES = 512;

export type HttpFunction = (request: HttpRequest) => Promise<HttpResponse>;

/** Sends a request to any host, with any headers, and reads the whole response. */
export const httpRequest: HttpFunction = async (request) => {
  const limit = startTimeout(request);
  let sinceStart = 0;
  const onReceived = (bytes: number) => {
    request.onProgress?.();
    sinceStart += bytes;
    if (sinceStart < MIN_BYTES) return;
    sinceStart = 0;
    limit.startAgain();
  };
  try {
    const response = await open(request, limit.signal);
    onReceived(MIN_BYTES);
    const body = await readAll(
      response,
      request.maxBytes ?? Number.POSITIVE_INFINITY,
      request.method === 'HEAD',
      onReceived,
    );
    const { status, url, headers } = response;
    return { status, url, headers, body, text: () => new TextDecoder().decode(body) };
  } catch (error) {
    throw limit.explain(error);
  } finally {
    limit.end();
  }
};

/** Sends a request to any host and returns the response as soon as it starts. The body is read at the caller's pace. */
export async function openHttp(request: HttpRequest): Promise<OpenHttpResponse> {
  const limit = startTimeout(request);
  try {
    return await open(request, limit.signal);
  } catch (error) {
    throw limit.explain(error);
  } finally {
    limit.end();
  }
}

function startTimeout({ timeoutMs, signal, body }: HttpRequest) {
  const clock = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => clearTimeout(timer);
  const startAgain = () => {
    end();
    if (timeoutMs !== undefined) timer = setTimeout(() => clock.abort(), timeoutMs);
  };
  // During an upload, the companion applies the timeout, since only the companion sees the progress.
  if (!body) startAgain();
  return {
    signal: signal ? AbortSignal.any([signal, clock.signal]) : clock.signal,
    startAgain,
    end,
    explain(error: unknown): HttpFailure {
      if (clock.signal.aborted) return new HttpFailure('timeout', `No answer within ${timeoutMs} ms`);
      if (signal?.aborted) return new HttpFailure('aborted', 'The request was given up');
      if (error instanceof HttpFailure) return error;
      return new HttpFailure('network', error instanceof Error ? error.message : String(error));
    },
  };
}

async function open(request: HttpRequest, signal: AbortSignal): Promise<OpenHttpResponse> {
  const { url, method = 'GET', headers = {}, redirect = 'follow', body, timeoutMs } = request;
  const wanted = JSON.stringify({ url, method, headers, redirect, timeoutMs: body ? timeoutMs : undefined });
  // A string is cheaper to send than a blob, so only binary bodies become blobs.
  const upload = typeof body === 'object' ? new Blob([wanted, '\n', body]) : [wanted, body ?? []].flat().join('\n');
  const closing = new AbortController();
  const { response, done } = await fetchCompanion('/http', {
    body: upload,
    keepalive: request.outlivesPage === true,
    signal: AbortSignal.any([signal, closing.signal]),
  });
  const info = response.headers.get('x-relay');
  if (!info) {
    const failure = (await response.json().catch(() => ({}))) as { message?: string; cause?: string };
    done();
    throw new HttpFailure('network', failure.message ?? 'No answer', failure.cause);
  }
  async function* chunks() {
    try {
      yield* streamChunks(response.body as ReadableStream<Uint8Array<ArrayBuffer>> | null);
    } catch {
      throw new HttpFailure('network', 'The answer broke off', 'reset');
    } finally {
      done();
    }
  }
  const close = () => {
    done();
    closing.abort();
  };
  return { ...(JSON.parse(decodeURIComponent(info)) as HttpHead & { ip: string }), chunks: chunks(), close };
}

async function readAll(
  response: OpenHttpResponse,
  maxBytes: number,
  headOnly: boolean,
  onReceived: (bytes: number) => void,
): Promise<Uint8Array<ArrayBuffer>> {
  const tooLarge = () => new HttpFailure('too_large', `The answer is larger than ${maxBytes} bytes`);
  if (!headOnly && Number(response.headers['content-length']) > maxBytes) {
    response.close();
    throw tooLarge();
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.chunks) {
    onReceived(chunk.length);
    size += chunk.length;
    if (size > maxBytes) throw tooLarge();
    chunks.push(chunk);
  }
  const body = new Uint8Array(size);
  let offset = 0;
  for (const chunk of chunks) {
    body.set(chunk, offset);
    offset += chunk.length;
  }
  return body;
}
