import { createHash } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { importRuleset } from './badges/importRuleset';
import {
  buildHostPartySource,
  buildSourceTags,
  computeMatchToken,
  sanitizeWireSource,
  toWireSource,
} from './partySource';
import { getParsedStreamInfo } from './ranking/parsedStreamInfo';
import { scanEndMessage, streamScanEnd } from './search/scanRules';

const HASH = `${'0'.repeat(39)}1`;
const BASE32 = `${'A'.repeat(31)}B`;

describe("a party's source", () => {
  const digest = (text: string) => createHash('sha256').update(text).digest('hex');

  test.each([
    [`magnet:?xt=urn:btih:${BASE32}`, 2.7, digest(`key|${HASH}|2`)],
    [`btih:${'z'.repeat(36)} ${HASH}`, undefined, digest(`key|${HASH}|-1`)],
    [`btih:${'1'.repeat(32)}`, 0, null],
  ])('the token of %s', (link, fileIdx, token) => {
    expect(computeMatchToken('key', link, fileIdx)).toBe(token);
  });

  test('is sent without its hash, and invalid fields are dropped', () => {
    const tags = buildSourceTags(getParsedStreamInfo({ name: '480p HLG 700 MB' }));
    const source = buildHostPartySource('key', { infoHash: HASH, tags, durationSec: 5400.4 });
    const wire = { matchToken: digest(`key|${HASH}|-1`), tags: 'SD · HDR · 700 MB', durationSec: 5400 };
    expect(toWireSource(source)).toEqual(wire);
    expect(sanitizeWireSource(wire)).toEqual(source);
    expect(toWireSource(sanitizeWireSource({ matchToken: 5, tags: ' ', durationSec: '9' }))).toEqual({});
  });
});

test('a ruleset is fetched over HTTPS only, and stores its URL', async () => {
  const answering = (status: number, text: string) => async () => ({
    status,
    url: '',
    headers: {},
    body: new Uint8Array(),
    text: () => text,
  });
  const rules = answering(200, '[{"pattern":"4k"}]');
  await expect(importRuleset('https://host/r', rules)).resolves.toMatchObject({ source: 'https://host/r' });
  await expect(importRuleset('HTTP://host/r', rules)).rejects.toThrow('Only HTTPS');
  await expect(importRuleset('https://host/r', answering(404, '[]'))).rejects.toThrow('Failed to fetch ruleset (404)');
  await expect(importRuleset('{', rules)).rejects.toThrow('Expected valid JSON');
  const lost = () => Promise.reject(new Error('getaddrinfo ENOTFOUND host'));
  await expect(importRuleset('https://host/r', lost)).rejects.toThrow('No server answered at that address.');
});

test.each([
  [['timeout'], /title\. One source did not respond\.$/],
  [['403'], /title\. An addon refused the request\. If it uses a key, the key may have expired\.$/],
  [['timeout', '401'], /title\. One source did not respond\. An addon refused/],
  [['timeout', '500', '402'], /title\. The sources did not respond\. An addon refused/],
])('a search without results explains the failures %j', (words, message) => {
  const failures = words.map((word) => ({ manifestId: 'addon', word }));
  expect(scanEndMessage(streamScanEnd(0, failures, true))).toMatch(message);
});
