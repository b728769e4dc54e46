import { deviceAddress } from './launch';

export interface HttpRequest {
  url: string;
  /** "GET" when absent. */
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array<ArrayBuffer>;
  timeoutMs?: number;
  signal?: AbortSignal;
  /** The answer's body may not be larger; a larger one is given up as soon as it is seen. */
  maxBytes?: number;
  /** "manual" hands back the redirecting answer itself. */
  redirect?: 'follow' | 'manual';
}

export interface HttpAnswer {
  status: number;
  /** The address that answered, after redirects. */
  url: string;
  /** Names in lower case. */
  headers: Record<string, string>;
  body: Uint8Array<ArrayBuffer>;
  text(): string;
}

export type HttpFailureKind = 'timeout' | 'too_large' | 'network' | 'aborted';

/** No answer, or none that could be read to its end. An answer of any status is no failure. */
export class HttpFailure extends Error {
  override name = 'HttpFailure';
  constructor(
    readonly kind: HttpFailureKind,
    message: string,
    /** For "network": "dns", "refused", "reset", "tls", "timeout", "address" or "unknown". */
    readonly reason = 'unknown',
  ) {
    super(message);
  }
}

export type HttpFunction = (request: HttpRequest) => Promise<HttpAnswer>;

/** Sends a request to any host, with any headers. */
export const httpRequest: HttpFunction = async (request) => {
  const clock = new AbortController();
  const timer = request.timeoutMs === undefined ? undefined : setTimeout(() => clock.abort(), request.timeoutMs);
  const signal = request.signal ? AbortSignal.any([request.signal, clock.signal]) : clock.signal;
  try {
    const wanted = {
      url: request.url,
      method: request.method ?? 'GET',
      headers: request.headers ?? {},
      redirect: request.redirect ?? 'follow',
    };
    const answer = await fetch(deviceAddress('/http'), {
      method: 'POST',
      headers: { 'x-relay': encodeURIComponent(JSON.stringify(wanted)) },
      body: request.body ?? null,
      signal,
    });
    const facts = answer.headers.get('x-relay');
    if (!facts) {
      const failure = (await answer.json().catch(() => ({}))) as { message?: string; cause?: string };
      throw new HttpFailure('network', failure.message ?? 'No answer', failure.cause);
    }
    const body = await readBody(answer, request.maxBytes ?? Number.POSITIVE_INFINITY);
    return { ...JSON.parse(decodeURIComponent(facts)), body, text: () => new TextDecoder().decode(body) };
  } catch (error) {
    if (error instanceof HttpFailure) throw error;
    if (clock.signal.aborted) throw new HttpFailure('timeout', `No answer within ${request.timeoutMs} ms`);
    if (request.signal?.aborted) throw new HttpFailure('aborted', 'The request was given up');
    throw new HttpFailure('network', error instanceof Error ? error.message : String(error));
  } finally {
    clearTimeout(timer);
  }
};

async function readBody(answer: Response, maxBytes: number): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  const reader = answer.body?.getReader();
  while (reader) {
    const { done, value } = await reader.read();
    if (done) break;
    size += value.length;
    if (size > maxBytes) {
      await reader.cancel();
      throw new HttpFailure('too_large', `The answer is larger than ${maxBytes} bytes`);
    }
    chunks.push(value);
  }
  const body = new Uint8Array(size);
  let offset = 0;
  for (const chunk of chunks) {
    body.set(chunk, offset);
    offset += chunk.length;
  }
  return body;
}
