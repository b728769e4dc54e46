import { expect, test, vi } from 'vitest';
import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import { pathOf, requiresAccountAuth } from './accountPaths';
import { apiErrorMessage } from './apiErrorMessage';
import { apiPathTemplate, createApiFailureReporter, networkFailureReason, shouldRetryTransient } from './apiFailure';
import { profileGoneRoute } from './profileGone';
import { type ApiResponse, RequestFailure, type RequestFailureCode } from './requestClient';

const BASE = 'http://backend.test';

function failed(
  url: string,
  code: RequestFailureCode,
  response?: Partial<ApiResponse>,
  nativeText = '',
): RequestFailure {
  const failure = new RequestFailure(code, code === 'ERR_NETWORK' ? 'Network Error' : 'Request failed', {
    method: 'GET',
    baseURL: BASE,
    url,
    requestId: 'abcdef012345',
  });
  if (response) failure.response = { status: 500, headers: {}, data: {}, ...response };
  failure.nativeText = nativeText;
  return failure;
}

test.each([
  ['/user/profile', true],
  ['https://host.example//user///profile?x=1', true],
  ['/username', false],
  ['/simkl/status', true],
  ['/simkl/callback', false],
  ['/simkllike', false],
  ['/metadata/person', false],
  ['/metadata/resolve-imdb', true],
])('%s needs an account: %s', (url, expected) => {
  expect(requiresAccountAuth(url)).toBe(expected);
});

test('the path without a URL is the root', () => {
  expect([pathOf(undefined), pathOf('a#b')]).toEqual(['/', '/a']);
});

test.each([
  ['GET', 502, false, {}, true],
  ['GET', 502, true, {}, false],
  ['GET', 503, false, {}, false],
  ['GET', undefined, false, {}, false],
  ['POST', 502, false, {}, false],
  ['POST', 503, false, { idempotent: true }, true],
  ['POST', undefined, false, { idempotent: true }, true],
  ['POST', 500, false, { idempotent: true }, false],
])('%s with status %s (retried: %s, %j) is retried: %s', (method, status, retried, options, expected) => {
  expect(shouldRetryTransient(method, status, retried, options)).toBe(expected);
});

test.each([
  ['ssl error after connection reset', 'reset'],
  ['getaddrinfo ENOTFOUND backend.test', 'dns'],
  ['ECONNREFUSED connect', 'refused'],
  ['something else', 'unknown'],
])('"%s" is "%s"', (text, expected) => {
  expect(networkFailureReason('ERR_NETWORK', text)).toBe(expected);
});

test.each([
  ['PATCH', '/profiles/0f8fad5b-d9cb-469f-a165-70867728950e?x=1', 'PATCH profiles/:id'],
  ['delete', '/user/history/tt0111161', 'DELETE user/history/:id'],
  ['GET', 'http://backend.test/sync/addons', 'GET sync/addons'],
  ['GET', '/title/some-name-of-2024', 'GET title/:id'],
])('%s %s is reported as "%s"', (method, url, expected) => {
  expect(apiPathTemplate({ method, url })).toBe(expected);
});

test('each kind of backend failure is reported once, and ten at most per run', async () => {
  const report = vi.fn<(event: TelemetryEvent) => void>();
  const readNetwork = async () => ({ isConnected: false, isWifi: false });
  const reportFailure = createApiFailureReporter({ baseURL: BASE, report, readNetwork });

  for (const id of ['1', '2', '3']) reportFailure(failed(`/user/${id}`, 'ERR_BAD_STATUS', { status: 503 }));
  expect(report.mock.calls).toEqual([
    [
      {
        category: 'api',
        errorType: 'server_error',
        errorCode: '503_edge',
        message: 'GET user/:id',
        context: 'req=abcdef012345',
      },
    ],
  ]);

  report.mockClear();
  reportFailure(failed('/a', 'ERR_BAD_STATUS', { status: 404 }));
  reportFailure(failed('/a', 'ERR_NOT_SIGNED_IN'));
  reportFailure(failed('/a', 'ERR_CANCELED'));
  reportFailure(failed('https://elsewhere.test/a', 'ERR_BAD_STATUS', { status: 500 }));
  expect(report).not.toHaveBeenCalled();

  reportFailure(failed('/b', 'ERR_NETWORK', undefined, 'read timed out'));
  reportFailure(failed('/c', 'ERR_NETWORK'));
  await expect.poll(() => report.mock.calls).toHaveLength(2);
  expect(report.mock.calls.map(([event]) => [event.errorType, event.errorCode])).toEqual([
    ['timeout', undefined],
    ['network', 'offline'],
  ]);

  for (const letter of 'defghijklmnop') reportFailure(failed(`/${letter}`, 'ERR_BAD_STATUS', {}));
  expect(report).toHaveBeenCalledTimes(9);
});

test.each([
  ['/user/library/tt0111161?x=1', 'tt'],
  ['/sync/Settings', 'settings'],
  ['/', 'unknown'],
])('the route of %s is "%s"', (url, expected) => {
  expect(profileGoneRoute(url)).toBe(expected);
});

test.each([
  [{ response: { data: { error: ' ', message: 'Said' } }, message: 'x' }, 'Said'],
  [{ message: 'network error' }, "Couldn't reach Kinzo. Check your connection and try again."],
  [
    { message: 'Network Error', isUntrusted: true },
    "Couldn't connect to Kinzo securely: its certificate has expired or isn't trusted.",
  ],
  [{ message: 'timeout of 30000ms exceeded' }, 'fallback'],
  [{ message: 'The account answered without a session' }, 'fallback'],
  [{ response: { data: '' }, message: 'Own words' }, 'fallback'],
  [{ message: 'Own words' }, 'Own words'],
  [undefined, 'fallback'],
])('the message for %j is "%s"', (failure, expected) => {
  expect(apiErrorMessage(failure, 'fallback')).toBe(expected);
});
