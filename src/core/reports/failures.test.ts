import { expect, test } from 'vitest';
import {
  addonFailureFromReason,
  downloadFailure,
  mediaServerFailure,
  operationErrorType,
  socketConnectReason,
} from './failures';
import { bodyBytes, contentTypeToken, streamQueryContext } from './streamQueryContext';

test.each([
  [['404'], undefined],
  [['500'], { type: 'http', code: '500' }],
  [['timeout', 'dns'], { type: 'timeout', code: 'dns' }],
  [['network', 'http_500'], { type: 'network', code: 'unknown' }],
  [['too_large'], { type: 'unreadable', code: 'too_large' }],
  [['odd'], { type: 'error', code: 'error' }],
] as [Parameters<typeof addonFailureFromReason>, unknown][])('an add-on fails with %j', (given, expected) => {
  expect(addonFailureFromReason(...given)).toEqual(expected);
});

test('size and type of a response', () => {
  expect([
    bodyBytes('😀'),
    bodyBytes('é'),
    bodyBytes('€'),
    bodyBytes(undefined, '1024'),
    bodyBytes(undefined, 'x'),
  ]).toEqual([4, 2, 3, 1024, undefined]);
  expect([contentTypeToken('Application/JSON; charset=utf-8'), contentTypeToken('text /html')]).toEqual([
    'application/json',
    undefined,
  ]);
  expect(streamQueryContext('addon=x', { ms: 12.6, ctype: 'text/html', bytes: -1 })).toBe(
    'addon=x ms=13 ctype=text/html',
  );
});

test.each([
  [['xhr poll error', 502], 'poll'],
  [['xhr poll error'], 'network'],
  [['Invalid token'], 'auth'],
  [['odd'], 'unknown'],
] as [Parameters<typeof socketConnectReason>, string][])('a socket error with %j is "%s"', (given, expected) => {
  expect(socketConnectReason(...given)).toBe(expected);
});

test.each([
  [['download cancelled', 1006], undefined],
  [['', 404], { type: 'http', code: '404' }],
  [['', 1006], { type: 'storage', code: 'no_space' }],
  [['read timed out', 1003], { type: 'timeout', code: 'unknown' }],
  [['odd', 1003], { type: 'error', code: 'dm_1003' }],
  [['java.io.EOFException: end'], { type: 'error', code: 'EOFException' }],
] as [Parameters<typeof downloadFailure>, unknown][])('a download fails with %j', (given, expected) => {
  expect(downloadFailure(...given)).toEqual(expected);
});

test.each([
  [
    { status: 'AUTH_REQUIRED', http: 401 },
    { type: 'auth_required', code: '401' },
  ],
  ['OFFLINE', { type: 'offline', code: 'offline' }],
  ['not-a-status', { type: 'error', code: 'error' }],
  [new Error('x'), { type: 'error', code: 'error' }],
])('a media server fails with %j', (given, expected) => {
  expect(mediaServerFailure(given)).toEqual(expected);
});

test('only an HTTP status becomes part of the error type', () => {
  expect(operationErrorType('stream_query', { type: 'http', code: '503' })).toBe('stream_query_http_503');
  expect(operationErrorType('stream_query', { type: 'timeout', code: 'dns' })).toBe('stream_query_timeout');
});
