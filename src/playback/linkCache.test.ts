import { afterEach, describe, expect, test, vi } from 'vitest';
import { addSecretBases } from '#/core/servers/secretBases';
import { clearProfileStorage, clearUserScopedStorage } from '#/core/session/userScopedKeys';
import { storage } from '#/core/storage';
import { cachedHeadersForUrl, forgetCachedLinks, getCachedLink, saveCachedLink } from './linkCache';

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
  ])('link %j is returned for %j: %s', (link, hints, expected) => {
    save('tt1', link);
    expect(has('tt1', hints)).toBe(expected);
  });

  test('keeps the newest fifty links, and none of a title last played from a private server', () => {
    for (let number = 0; number <= 50; number++) save(`tt${number}`);
    addSecretBases(['http://mine']);
    save('tt49', { url: 'http://mine/film' });
    expect(['tt0', 'tt1', 'tt49', 'tt50'].map((id) => has(id))).toEqual([false, true, false, true]);
  });

  test('removes an episode or a whole title, but no title with a similar id', () => {
    for (const episode of [1, 2]) save('tt1', {}, episode);
    save('tt12');
    forgetCachedLinks('p', 'tt1', 1, 1);
    expect([has('tt1', {}, 1), has('tt1', {}, 2)]).toEqual([false, true]);
    forgetCachedLinks('p', 'tt1');
    expect([has('tt1', {}, 2), has('tt12')]).toEqual([false, true]);
    forgetCachedLinks('p', 'tt12');
    expect(storage.getAllKeys()).toEqual([]);
  });

  test('is deleted with its profile and on sign-out, since links may contain credentials', () => {
    save('tt1');
    clearProfileStorage(storage, 'other');
    expect(has('tt1')).toBe(true);
    clearProfileStorage(storage, 'p');
    expect(has('tt1')).toBe(false);
    save('tt1');
    clearUserScopedStorage(storage);
    expect(has('tt1')).toBe(false);
  });
});
