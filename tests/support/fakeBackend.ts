import { HttpFailure, type HttpFunction, type HttpResponse } from '#/platform/http';

export interface SentRequest {
  method: string;
  /** Without base URL and query. */
  path: string;
  query: URLSearchParams;
  headers: Readonly<Record<string, string>>;
  body: unknown;
}

export interface FakeResponse {
  status?: number;
  headers?: Record<string, string>;
  body?: unknown;
  /** Whether a proxy responds instead of the backend. */
  isFromProxy?: boolean;
}

type Handler = (request: SentRequest) => FakeResponse | HttpFailure | Promise<FakeResponse | HttpFailure>;

export const FAKE_BASE_URL = 'http://backend.test';

/** An in-memory backend with handlers by "METHOD /path". Responds with 404 if there is no handler. */
export function createFakeBackend(handlers: Record<string, Handler>) {
  const requests: SentRequest[] = [];
  const http: HttpFunction = async ({ url, method = 'GET', headers = {}, body }) => {
    const { pathname: path, searchParams: query } = new URL(url);
    const request = { method, path, query, headers, body: body ? JSON.parse(String(body)) : undefined };
    requests.push(request);
    const response = (await handlers[`${method} ${path}`]?.(request)) ?? { status: 404 };
    if (response instanceof HttpFailure) throw response;
    const text = response.body === undefined ? '' : JSON.stringify(response.body);
    const bytes = new TextEncoder().encode(text);
    const received: HttpResponse = {
      status: response.status ?? 200,
      url,
      headers: { ...(!response.isFromProxy && { 'x-dns-prefetch-control': 'off' }), ...response.headers },
      body: bytes,
      text: () => text,
    };
    return received;
  };
  return {
    http,
    handlers,
    requests,
    sentTo: (path: string) => requests.filter((request) => request.path === path),
  };
}

export const offline = () => new HttpFailure('network', 'getaddrinfo ENOTFOUND backend.test', 'dns');

/** A promise that the test resolves. */
export function deferred<Value>() {
  let resolve: (value: Value) => void = () => {};
  const promise = new Promise<Value>((settle) => {
    resolve = settle;
  });
  return { promise, resolve };
}
