import { expect, test, vi } from 'vitest';
import { httpRequest } from '#/platform/http';
import { isDeadLinkAtStart } from './deadLink';
import { noSourceLeftText, withFailedSource } from './sourceFailover';
import { diagnosePlaybackFailure, recordSourceFailure, resetSourceFailures } from './sourceFailureDiagnosis';

vi.mock('#/platform/http', () => ({ httpRequest: vi.fn() }));

test('a chain of failures keeps each source once, the first type and the latest reason', () => {
  const first = withFailedSource(undefined, { url: 'a', infoHash: 'AB', fileIdx: 0 }, 'One.', 'http');
  const second = withFailedSource(first, { url: 'a', infoHash: 'ab' }, 'v1.2 failed. Retry.', 'codec');
  expect(second).toEqual({ urls: ['a'], keys: ['ab:0', 'ab:'], reason: 'v1.2 failed. Retry.', firstType: 'http' });
  expect(noSourceLeftText(second.reason)).toBe('v1.2 failed. No other source could play it, pick one from the list.');
  expect(noSourceLeftText(' ')).toBe('No source could play this title, pick one from the list.');
});

test.each([
  [{ httpStatus: 404 }, true],
  [{ httpStatus: 404, started: true }, false],
  [{ httpStatus: 503, contentTypeClass: 'html' }, false],
  [{ contentTypeClass: 'JSON' }, true],
  [{ httpStatus: 400 }, false],
])('%j is a dead link: %s', (failure, expected) => {
  expect(isDeadLinkAtStart({ started: false, ...failure })).toBe(expected);
});

test('the diagnosis blames the link, then the add-on, and the host once two of its links have failed', async () => {
  const causeOf = async (url: string, manifest?: string) => (await diagnosePlaybackFailure('', manifest, url)).cause;
  const probe = vi.mocked(httpRequest);
  resetSourceFailures();
  probe.mockResolvedValueOnce({ status: 200 } as never);
  expect(await causeOf('http://host/1', 'http://addon/key/')).toBe('source-unreachable');
  expect(probe.mock.lastCall?.[0].url).toBe('http://addon/key/manifest.json');
  probe.mockRejectedValueOnce(new Error('refused'));
  expect(await causeOf('http://host/1', 'http://addon')).toBe('addon-unreachable');
  expect(await causeOf('http://HOST/2')).toBe('provider-unreachable');
  for (let other = 0; other < 10; other++) recordSourceFailure(`http://host${other}/`);
  expect(await causeOf('no address')).toBe('unknown');
});
