import { createHash } from 'node:crypto';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { addSecretBases } from '#/core/servers/secretBases';
import { storage } from '#/core/storage';
import { importRuleset } from './badges/importRuleset';
import { cachedHeadersForUrl, forgetCachedLinks, getCachedLink, saveCachedLink } from './linkCache';
import {
  buildHostPartySource,
  buildSourceTags,
  computeMatchToken,
  sanitizeWireSource,
  toWireSource,
} from './partySource';
import { getParsedStreamInfo } from './ranking/parsedStreamInfo';
import { streamMatchesCurrentSource } from './sourceIdentity';

const HASH = `${'0'.repeat(39)}1`;
const BASE32 = `${'A'.repeat(31)}B`;
const DAY = 24 * 3600 * 1000;

describe('the link cache', () => {
  const save = (titleId: string, link: object = {}, episode?: number) =>
    saveCachedLink('p', titleId, episode && 1, episode, { url: `http://host/${titleId}`, ...link });
  const has = (titleId: string, hints = {}, episode?: number) =>
    getCachedLink('p', titleId, episode && 1, episode, hints) !== null;
  afterEach(() => {
    vi.useRealTimers();
    storage.clear();
  });

  test('serves a link for seven days, and its headers for longer', () => {
    vi.useFakeTimers();
    save('tt1', { headers: { key: 'k' } });
    vi.advanceTimersByTime(7 * DAY - 1);
    expect(has('tt1')).toBe(true);
    vi.advanceTimersByTime(1);
    expect(has('tt1')).toBe(false);
    expect(cachedHeadersForUrl('p', 'tt1', null, null, 'http://host/tt1')?.headers).toEqual({ key: 'k' });
    expect(cachedHeadersForUrl('p', 'tt1', null, null, 'http://host/tt2')).toBeNull();
  });

  test.each([
    [{ infoHash: HASH, fileIdx: 2 }, { savedInfoHash: `magnet:?xt=urn:btih:${BASE32}`, savedFileIdx: 2 }, true],
    [{ infoHash: HASH, fileIdx: 2 }, { savedInfoHash: HASH, savedFileIdx: 3 }, false],
    [{ infoHash: HASH }, { savedInfoHash: HASH, savedFileIdx: 3 }, true],
    [{}, { savedInfoHash: HASH }, false],
    [{ fileIdx: 2 }, { savedInfoHash: 'none', savedFileIdx: 3 }, true],
  ])('%j asked with %j is served: %s', (link, hints, expected) => {
    save('tt1', link);
    expect(has('tt1', hints)).toBe(expected);
  });

  test('keeps the newest fifty, and nothing of a private server', () => {
    for (let number = 0; number <= 50; number++) save(`tt${number}`);
    addSecretBases(['http://mine']);
    save('private', { url: 'http://mine/film' });
    expect(['tt0', 'tt1', 'tt50', 'private'].map((id) => has(id))).toEqual([false, true, true, false]);
  });

  test('forgets an episode or a whole title, and no title of a like id', () => {
    for (const episode of [1, 2]) save('tt1', {}, episode);
    save('tt12');
    forgetCachedLinks('p', 'tt1', 1, 1);
    expect([has('tt1', {}, 1), has('tt1', {}, 2)]).toEqual([false, true]);
    forgetCachedLinks('p', 'tt1');
    expect([has('tt1', {}, 2), has('tt12')]).toEqual([false, true]);
    forgetCachedLinks('p', 'tt12');
    expect(storage.getAllKeys()).toEqual([]);
  });
});

describe("a party's source", () => {
  const digest = (text: string) => createHash('sha256').update(text).digest('hex');

  test.each([
    [`magnet:?xt=urn:btih:${BASE32}`, 2.7, digest(`key|${HASH}|2`)],
    [`btih:${'z'.repeat(36)} ${HASH}`, undefined, digest(`key|${HASH}|-1`)],
    [`btih:${'1'.repeat(32)}`, 0, null],
  ])('the token of %s', (link, fileIdx, token) => {
    expect(computeMatchToken('key', link, fileIdx)).toBe(token);
  });

  test('travels without its hash, and nonsense arrives as nothing', () => {
    const tags = buildSourceTags(getParsedStreamInfo({ name: '480p HLG 700 MB' }));
    const source = buildHostPartySource('key', { infoHash: HASH, tags, durationSec: 5400.4 });
    const wire = { matchToken: digest(`key|${HASH}|-1`), tags: 'SD · HDR · 700 MB', durationSec: 5400 };
    expect(toWireSource(source)).toEqual(wire);
    expect(sanitizeWireSource(wire)).toEqual(source);
    expect(toWireSource(sanitizeWireSource({ matchToken: 5, tags: ' ', durationSec: '9' }))).toEqual({});
  });
});

test.each([
  [{ url: 'http://a/1' }, true],
  [{ infoHash: HASH }, true],
  [{ infoHash: HASH, fileIdx: 3 }, false],
  [{ behaviorHints: { filename: 'The%20Film+2020' } }, true],
  [{ url: 'http://a/2', title: 'The Film' }, false],
])('%j is the source that plays: %s', (stream, expected) => {
  expect(streamMatchesCurrentSource(stream, 'http://a/1', HASH, 2, 'the.film.2020')).toBe(expected);
});

test('a ruleset is fetched over HTTPS only, and remembers from where', async () => {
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
});
