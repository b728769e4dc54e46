import { expect, test, vi } from 'vitest';
import { httpRequest } from '#/platform/http';
import { isDeadLink } from './categorizeFailure';
import { noSourceLeftText } from './playerErrors';
import { withFailedSource } from './sourceFailover';
import { diagnosePlaybackFailure, resetSourceFailures } from './sourceFailureDiagnosis';

vi.mock('#/platform/http', () => ({ httpRequest: vi.fn() }));

test('a chain of failures keeps each source once, the first type and the latest reason', () => {
  const first = withFailedSource(undefined, { url: 'a', infoHash: 'AB', fileIdx: 0 }, 'One.', 'http');
  const second = withFailedSource(first, { url: 'a', infoHash: 'ab' }, 'v1.2 failed. Retry.', 'codec');
  expect(second).toEqual({ urls: ['a'], keys: ['ab:0', 'ab:'], reason: 'v1.2 failed. Retry.', firstType: 'http' });
  expect(noSourceLeftText(second.reason)).toBe('v1.2 failed. No other source could play it, pick one from the list.');
  expect(noSourceLeftText(' ')).toBe('No source could play this title, pick one from the list.');
});

test.each([
  [404, undefined, true],
  [503, 'html', false],
  [undefined, 'json', true],
  [400, undefined, false],
] as const)('the status %j with %j is that of a dead link: %s', (status, contentClass, expected) => {
  expect(isDeadLink(status, contentClass)).toBe(expected);
});

test('the diagnosis blames the link, then the add-on, and the host once two of its links have failed', async () => {
  const reasonOf = (url: string, manifest?: string) => diagnosePlaybackFailure(manifest, url);
  const probe = vi.mocked(httpRequest);
  resetSourceFailures();
  probe.mockResolvedValueOnce({ status: 200 } as never);
  expect(await reasonOf('http://host/1', 'http://addon/key/')).toBe('http');
  expect(probe.mock.lastCall?.[0].url).toBe('http://addon/key/manifest.json');
  probe.mockRejectedValueOnce(new Error('refused'));
  expect(await reasonOf('http://host/1', 'http://addon')).toBe('network');
  expect(await reasonOf('http://HOST/2')).toBe('host_failing');
  for (let other = 0; other < 10; other++) await reasonOf(`http://host${other}/`);
  expect(await reasonOf('no address')).toBeNull();
});
