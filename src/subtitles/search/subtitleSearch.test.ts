import { expect, test, vi } from 'vitest';
import type { InstalledAddon } from '#/addons/addonTypes';
import { AddonRequestFailure } from '#/addons/protocol/addonHttp';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { streamFileHints, subtitleExtras } from './subtitleRequest';
import { mediaServerSubtitles, type SubtitleQuery, searchSubtitles } from './subtitleSearch';

const addon = (id: string, sortOrder = 0, more = {}): InstalledAddon => ({
  id,
  manifestUrl: `https://${id}/manifest.json`,
  manifest: { id, name: id, resources: ['subtitles'] },
  enabled: true,
  sortOrder,
  ...more,
});

test.each<[Omit<SubtitleQuery, 'languages'>, string]>([
  [{ id: '123', season: 1 }, 'movie/tt123'],
  [{ id: '123', season: 0, episode: 2 }, 'series/tt123:0:2'],
  [{ id: 'x', videoId: 'a/../b?c' }, 'series/a%2F..%2Fb%3Fc'],
  [
    { id: 'tt1', season: 1, episode: 2, extras: { filename: 'Å (1)~\uD800.mkv', videoSize: '10', videoHash: 'ab' } },
    'series/tt1%3A1%3A2/videoHash=ab&videoSize=10&filename=%C3%85%20%281%29%7E%ED%A0%80.mkv',
  ],
])('the request URL for %j', async (query, path) => {
  const http = vi.fn(async (_url: string) => ({ data: 'no JSON', headers: {} }));
  expect(await searchSubtitles({ ...query, languages: [] }, [addon('a')], http)).toEqual([]);
  expect(http.mock.calls.map(([url]) => url)).toEqual([`https://a/subtitles/${path}.json`]);
});

test('results follow the order of the add-ons, then preferred languages, then fit, and one failure does not affect the others', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const english = Array.from({ length: 7 }, (_, id) => ({ id, url: 'u', lang: 'ENG', m: id === 6 ? 'h' : 'i' }));
  const responses: Record<string, unknown[]> = {
    first: [...english, null, { lang: 'fre' }, { url: 'u', lang: 3 }, { url: 'u', lang: 'fre', label: 'SDH' }],
    second: ['fr', 'de'].map((lang) => ({ id: 'x', url: 'u', lang })),
  };
  const off = [{ enabled: false }, { disabledCapabilities: ['subtitles'] }, { manifest: { resources: ['meta'] } }];
  const addons = [
    addon('second', 2),
    addon('broken', 1),
    addon('first'),
    ...off.map((more) => addon('second', 3, more)),
  ];
  const counts: number[] = [];
  const onFound = ({ length }: readonly unknown[]) => counts.push(length);
  const found = await searchSubtitles({ id: 'tt1', languages: ['fr', 'eng'], onFound }, addons, async (url) => {
    const { host } = new URL(url);
    const subtitles = responses[host];
    if (!subtitles) throw new Error(url);
    if (host === 'first') await new Promise(setImmediate);
    return { data: { subtitles }, headers: {} };
  });
  expect(counts).toEqual([2, 2]);
  expect(found.map(({ id }) => id).join(' ')).toBe(
    'first:fre-5 first:6 first:0 first:1 first:2 first:3 second:x second:de-1',
  );
  expect(found[0]).toMatchObject({ language: 'French', hearing_impaired: true });
  expect(warn.mock.calls).toEqual([['[Subtitles] Query failed for broken:', 'error']]);
});

test('an add-on that is down holds nothing up, and is retried ever more rarely until it responds', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { clock, pass } = createSimulatedTime(0);
  const statuses: Record<string, number[]> = { down: [503, 503], refusing: [404], gone: Array(99).fill(502) };
  const asked: Record<string, number> = {};
  const http = async (url: string) => {
    const { host } = new URL(url);
    asked[host] = (asked[host] ?? 0) + 1;
    const status = statuses[host]?.shift();
    if (status) throw new AddonRequestFailure(String(status), status);
    return { data: { subtitles: [{ id: 1, url: 'u', lang: 'eng' }] }, headers: {} };
  };
  let received = '';
  const onFound = (found: readonly { id: string }[]) => {
    received = found.map(({ id }) => id).join(' ');
  };
  const addons = ['down', 'refusing', 'gone', 'up'].map((id) => addon(id));
  const { signal } = new AbortController();
  const query = { id: 'tt1', languages: [], signal, onFound };
  expect(await searchSubtitles(query, addons, http, clock)).toHaveLength(1);
  await pass(14_999);
  expect(received).not.toContain('down');
  await pass(3_600_000);
  expect([received, asked]).toEqual(['down:1 up:1', { down: 3, refusing: 1, gone: 12, up: 1 }]);
});

test('add-ons that find nothing are queried with another id, and what they find comes last', async () => {
  const asked: string[] = [];
  const http = async (url: string) => {
    asked.push(url.replace(/https:..|subtitles.series.|.json/g, ''));
    const isKnown = url.startsWith('https://anime/') === url.includes('kitsu:7:3');
    return { data: { subtitles: isKnown ? [{ id: 1, url: 'u', lang: 'eng' }] : [] }, headers: {} };
  };
  const query = { id: 'kitsu:7', videoId: 'kitsu:7:3', otherId: 'tt1:2:15', languages: [] };
  const strict = addon('strict', 0, { manifest: { id: 'strict', idPrefixes: ['tt'] } });
  const found = await searchSubtitles(query, [strict, addon('films'), addon('anime', 1)], http);
  expect(found.map(({ id }) => id)).toEqual(['anime:1', 'strict:1', 'films:1']);
  expect(asked).toEqual(['strict/tt1:2:15', 'films/kitsu:7:3', 'anime/kitsu:7:3', 'films/tt1:2:15']);
});

test('hints take precedence over values read from the file, and only the URL of a video file provides a name', () => {
  const read = { knownSize: 7, computedHash: 'read' };
  const hints = streamFileHints({ filename: ' ', videoSize: 1234.6, videoHash: '0123456789ABCDEF' });
  expect(subtitleExtras({ url: 'http://h/a/Film%20One.MKV?x=/y', hints, ...read })).toEqual({
    videoHash: '0123456789abcdef',
    videoSize: '1235',
    filename: 'Film One.MKV',
  });
  const none = streamFileHints({ videoSize: 0, videoHash: '123' });
  expect(subtitleExtras({ url: 'http://film.mkv', hints: none, ...read })).toEqual({
    videoHash: 'read',
    videoSize: '7',
  });
});

test('requests to a media server only contain its authorization headers', () => {
  const server = {
    entryId: 'e',
    serverName: '',
    subtitles: [
      { url: 'u', language: null, title: 'Signs, SDH', isForced: false, isHearingImpaired: false },
      { url: 'u', language: 'eng', title: 'English', isForced: false, isHearingImpaired: true },
    ],
  } as unknown as ServerPlayRef;
  const [entry, flagged] = mediaServerSubtitles(server, { 'X-Emby-Authorization': 'key', Cookie: 'c' });
  expect(entry).toMatchObject({
    id: 'mediaserver:e:0',
    label: 'Signs, SDH',
    partialKind: 'signs',
    hearing_impaired: true,
    sourceAddonName: 'Your server',
  });
  expect(flagged?.hearing_impaired).toBe(true);
  expect(entry?.requestHeaders).toEqual({ 'X-Emby-Authorization': 'key' });
});
