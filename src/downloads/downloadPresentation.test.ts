import { expect, test } from 'vitest';
import * as errors from './downloadErrors';
import { episodeRowLabel, groupDownloads, regroupDownloads, seasonHeading } from './downloadPresentation';
import type { DownloadRecord } from './downloadTypes';
import { remainingText, sizeText, speedText } from './screen/downloadFormat';

function record(key: string, updatedAt: string, more: Partial<DownloadRecord> = {}): DownloadRecord {
  const [imdbId, season, episode] = key.split(':');
  const numbers = season ? { type: 'series', season: Number(season), episode: Number(episode) } : { type: 'movie' };
  return { key, imdbId, title: imdbId, updatedAt, ...numbers, ...more } as DownloadRecord;
}

test('titles stand newest first, with their episodes in order under their seasons', () => {
  const records = [record('z::', '1'), record('s:2:1', '0'), record('s:1:3', '2', { episodeTitle: ' Tide ' })];
  const outline = groupDownloads([...records, record('s:0:1', '0'), record('s:1:1', '0'), record('a::', '1')]).map(
    ({ title, seasons }) => [
      title,
      ...seasons.map(({ season, items }) => [seasonHeading(season), ...items.map(episodeRowLabel)]),
    ],
  );
  expect(outline).toEqual([
    ['s', ['Specials', 'Episode 1'], ['Season 1', 'Episode 1', 'E3 · Tide'], ['Season 2', 'Episode 1']],
    ['a', [undefined, 'Movie']],
    ['z', [undefined, 'Movie']],
  ]);
});

test('titles on the screen keep their places while they load, and a new one goes on top', () => {
  const shown = regroupDownloads([], [record('a::', '2'), record('b::', '1')]);
  const later = [record('a::', '2'), record('b::', '4')];
  expect(regroupDownloads(shown, later)).toBe(shown);
  expect(regroupDownloads(shown, [...later, record('c::', '3')]).map(({ title }) => title)).toEqual(['c', 'a', 'b']);
});

test.each<[string | undefined, number | undefined, string]>([
  [errors.RETRY_SOURCE_GONE, undefined, 'Source no longer available. Pick another one.'],
  [errors.RETRY_START_FAILED, undefined, 'Could not start. Tap retry.'],
  [errors.RETRY_NO_SPACE, undefined, 'Not enough storage space.'],
  [errors.PLACEHOLDER_MESSAGE, undefined, 'Source not ready yet. Try again later.'],
  [errors.FILE_MISSING, undefined, 'File no longer on this device.'],
  [errors.STALLED, undefined, 'Download stalled. Tap retry.'],
  [errors.START_TIMED_OUT, undefined, 'Could not start. Check your connection.'],
  ['stalled, then interrupted', undefined, 'Download interrupted. Tap retry.'],
  ['HTTP 403', undefined, 'Link expired. Tap retry for a fresh one.'],
  ['HTTP 403', 1006, 'Not enough storage space.'],
  ['status: 404', undefined, 'Source no longer available. Pick another one.'],
  ['connection', 502, 'Source server error. Try again later.'],
  ['Connection refused', undefined, 'Connection problem. Tap retry.'],
  [undefined, 1007, 'Could not write the file. Check your storage.'],
  ['code 4031', 416, 'Download failed. Tap retry.'],
])('%s with code %s reads "%s"', (error, code, message) => {
  expect(errors.downloadErrorMessage(error, code)).toBe(message);
});

test.each([
  [sizeText, [0, 1000, 700 * 1024 ** 2, 1024 ** 3], ['', '1 MB', '700 MB', '1.0 GB']],
  [speedText, [0, 100, 1.5 * 1024 ** 2], ['', '1 KB/s', '1.5 MB/s']],
  [remainingText, [Infinity, 45, 150, 3900, 7190], ['', '45s left', '3 min left', '1h 5m left', '2h 0m left']],
])('%o of %j', (format, values, texts) => {
  expect(values.map((value) => format(value))).toEqual(texts);
});
