import { expect, test, vi } from 'vitest';
import type { DownloadsState } from '#/downloads/downloadsState';
import { type DownloadRecord, type DownloadStartResult, titleRouteParams } from '#/downloads/downloadTypes';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { downloadFromList } from './downloadFromList';

const EPISODE: StreamsRouteParams = {
  id: 'kitsu:7',
  type: 'series',
  trackingImdbId: 'tt0000001',
  season: 1,
  episode: 2,
  episodeTitle: 'Two',
};

async function download(
  url: string,
  network = {},
  params = EPISODE,
  result: DownloadStartResult = 'started',
  earlier?: Partial<DownloadRecord>,
) {
  const startDownload = vi.fn<DownloadsState['startDownload']>(async () => result);
  const { title } = await downloadFromList({ name: '4K 1 GB', title: 'Kite.mkv\n👤 7', url, addonId: 'a' }, 3, {
    params,
    settings: { videoPlayerEngine: 'auto', downloadWifiOnly: true },
    network: { isConnected: true, isWifi: true, ...network },
    downloads: { getDownload: () => earlier as DownloadRecord | undefined, startDownload },
  });
  return { title, requests: startDownload.mock.calls.flat() };
}

test('an episode is saved under its numbers in the history', async () => {
  const request = {
    key: 'tt0000001:1:2',
    subtitle: 'S1 E2',
    ext: 'mkv',
    quality: '4K',
    fileLine: 'Kite.mkv',
    declaredBytes: 1024 ** 3,
    wifiOnly: true,
  };
  expect(await download('http://host/film.MKV?key=1.2')).toMatchObject({
    title: 'Saving offline',
    requests: [request],
  });
});

test.each([
  ['http://host/film', { isConnected: false }, 'No connection'],
  ['http://host/film', { isWifi: false }, 'Wi-Fi only'],
  ['http://host/index.m3u8', {}, 'Can’t save this source'],
])('%s with %j is refused: %s', async (url, network, title) => {
  expect(await download(url, network)).toEqual({ title, requests: [] });
});

test.each([
  ['already-this-source', 'downloading', 'Already downloading'],
  ['already-this-source', 'completed', 'Already saved'],
  ['exists-other-source', 'downloading', 'A different source is downloading'],
  ['exists-other-source', 'completed', 'Already saved'],
] as const)('%s, which is %s: "%s"', async (result, status, title) => {
  expect((await download('http://host/film.mkv', {}, EPISODE, result, { status })).title).toBe(title);
});

test.each<[StreamsRouteParams, string]>([
  [{ id: 'tt0000001', type: 'movie' }, 'tt0000001::'],
  [{ id: 'own:1964', type: 'series', episodeId: 'own:reel 3', season: 1964, episode: 3 }, 'own:reel 3::'],
  [{ id: 'own:loose', type: 'series', episodeId: 'own:clip' }, 'own:clip::'],
  [{ id: 'kitsu:7', type: 'series', episodeId: 'kitsu:7:2', untracked: true }, 'kitsu:7:2::'],
  [{ ...EPISODE, type: 'anime' }, 'tt0000001:1:2'],
])('%j is saved as "%s", also from another source after a failed download', async (route, key) => {
  const [saved] = (await download('http://host/film.mkv', {}, route)).requests;
  expect(saved?.key).toBe(key);
  expect((await download('http://host/film.mkv', {}, titleRouteParams(saved!))).requests).toEqual([saved]);
});
