import { HttpFailure, type HttpFunction, type HttpResponse } from '#/platform/http';

export interface SentRequest {
  method: string;
  /** Without the base address and the query. */
  path: string;
  query: URLSearchParams;
  headers: Readonly<Record<string, string>>;
  body: unknown;
}

export interface FakeResponse {
  status?: number;
  headers?: Record<string, string>;
  body?: unknown;
  /** Something in front of the backend answers in its place. */
  isFromBetween?: boolean;
}

type Handler = (request: SentRequest) => FakeResponse | HttpFailure | Promise<FakeResponse | HttpFailure>;

export const FAKE_BASE_URL = 'http://backend.test';

/** For tests: a backend in memory, by "METHOD /path". What it has no handler for answers 404. */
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
      headers: { ...(!response.isFromBetween && { 'x-dns-prefetch-control': 'off' }), ...response.headers },
      body: bytes,
      text: () => text,
    };
    return received;
  };
  return {
    http,
    handlers,
    requests,
    /** The requests to one path so far. */
    sentTo: (path: string) => requests.filter((request) => request.path === path),
  };
}

export const offline = () => new HttpFailure('network', 'getaddrinfo ENOTFOUND backend.test', 'dns');

/** An answer that the test gives when its moment has come. */
export function later<Value>() {
  let resolve: (value: Value) => void = () => {};
  const promise = new Promise<Value>((settle) => {
    resolve = settle;
  });
  return { promise, resolve };
}
