import { beforeEach, expect, test, vi } from 'vitest';
import { AccountChangedError } from '../list/addonStoreTypes';
import { AddonRequestFailure } from '../protocol/addonHttp';
import { installAddonBatch } from './installAddonBatch';

const reportError = vi.hoisted(() => vi.fn());
vi.mock('#/core/reports/telemetry', () => ({ reportError }));
beforeEach(() => void reportError.mockClear());

/** Installs the links with a fake installer, whose outcome depends on the URL's host name. */
async function install(urls: string[], invalid: string[] = []) {
  const calls: string[] = [];
  const outcomes = await installAddonBatch({ urls, invalid }, async (url) => {
    const name = new URL(url).hostname;
    calls.push(name);
    if (name === 'gone') throw new AddonRequestFailure('404', 404);
    if (name === 'signed-out') throw new AccountChangedError();
    return { name, status: 'added' };
  });
  return { calls, outcomes: outcomes.map(({ name, status, reason = '' }) => `${name} ${status} ${reason}`.trim()) };
}

test('a list is installed one by one', async () => {
  expect(await install(['https://b', 'https://gone:8080/key/manifest.json', 'https://a'], ['hello'])).toEqual({
    calls: ['b', 'gone', 'a'],
    outcomes: ['hello failed not an addon link', 'b added', 'gone:8080 failed not an addon', 'a added'],
  });
  const [[report]] = reportError.mock.calls as [[Record<string, unknown>]];
  expect(report).toMatchObject({ errorType: 'install_failed', errorCode: 'http_404' });
  expect(JSON.stringify(report)).not.toMatch(/gone|key/);
});

test('the rest of a list is not installed for the next account, which does not see the result', async () => {
  expect(await install(['https://a', 'https://signed-out', 'https://b'])).toEqual({
    calls: ['a', 'signed-out'],
    outcomes: [],
  });
});
