import { expect, test } from 'vitest';
import { fileOfEpisode } from './episodeFiles';

const filesOf = (paths: string[], length: number) => paths.map((path) => ({ path: `Show 1080p/${path}`, length }));

test.each([
  ['tt1:1:5', 'Show.S01E05.DDP5.1.mkv', ['Show.S01E04.DDP5.1.mkv', 'Show.S01E06.5.Days.mkv', 'Show.S02E05.mkv']],
  ['tt1:1:5', 'Show.S01E05a.mkv', ['Show.S01E06a.mkv']],
  ['tt1:1:5', 'Show.S01E04-E05.mkv', ['Show.S01E03.mkv', 'Show.S01E06.mkv']],
  ['tt1:1:10', 'Show.S01E10-10bit.mkv', ['Show.S01E09-10bit.mkv']],
  ['tmdb:1:1:24', '24 - 1х24.avi', ['24 - 1х23.avi', '24 - 2х24.avi']],
  ['tt1:0:1', 'Specials/Show.S00E01.mkv', ['Season 1/Show.S01E01.mkv']],
  ['tt1:1:5', 'Season 1 (720p)/Episode 05.mkv', ['Season 1 (720p)/Episode 04.mkv', 'Season 2 (720p)/Episode 05.mkv']],
  ['tt1:2:5', '[G] Show S2 - 05.mkv', ['[G] Show - 05.mkv', '[G] Show S2 - 04.mkv']],
  ['tt1:1:5', 'Show [Cap.105].avi', ['Show [Cap.104].avi', 'Show [Cap.115].avi']],
  ['tt1:1:3', 'Show [Cap.103][EAC3 5.1].mkv', ['Show [Cap.104][EAC3 5.1].mkv']],
  ['tt1:1:2', '[G]_Show_-_02v2_[AC3].mkv', ['[G]_Show_-_01v2_[AC3].mkv']],
  ['tt1:1:2', '[G] Show - 02 [v2][E-AC-3].mkv', ['[G] Show - 01 [v2][E-AC-3].mkv']],
  ['tt1:2:5', 'Show V2E05.mkv', ['Show V1E05.mkv']],
  ['kitsu:7442:5', '[G] Show - 05v2 [1920x1080].mkv', ['[G] Show - 04 [5C7B05E5].mkv', '[G] Show - 06 - 5 Days.mkv']],
  ['kitsu:7442:2', 'Show Season 2 - 02.mkv', ['Show Season 2 - 01.mkv', 'Show Season 2 - 03.mkv']],
  ['kitsu:7442:264', 'Show - 264 [x264].mkv', ['Show - 263 [x264].mkv']],
])('the file of %s is %s', (videoId, expected, others) => {
  const extras = filesOf([`Sample/${expected}`], 10);
  const files = [...extras, ...filesOf(others, 1200), ...filesOf([expected], 1000)];
  expect(fileOfEpisode(files, videoId)).toBe(files.at(-1));
});

test.each(['tt1', 'tmdb:1', 'tt1:1:2', undefined])('no file is named after %s', (videoId) => {
  expect(fileOfEpisode(filesOf(['Film 1.mkv', 'Making of 1080p 2.0.mkv'], 1000), videoId)).toBeUndefined();
});
