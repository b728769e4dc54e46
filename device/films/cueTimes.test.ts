import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { findProgram } from '../../server/findProgram.mjs';
import { readCueTimes } from './cueTimes';

const folder = mkdtempSync(join(tmpdir(), 'kinzo-cues-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
writeFileSync(
  join(folder, 'one.srt'),
  '1\n00:00:01,500 --> 00:00:03,000\nOne\n\n2\n00:01:10,000 --> 00:01:12,250\nTwo\n',
);

test.each([
  ['matroska', 'film.mkv', 'srt'],
  ['mp4', 'film.mp4', 'mov_text'],
])('cue times are read from the index of a %s file', async (container, name, format) => {
  const film = join(folder, name);
  const sound = ['-f', 'lavfi', '-i', 'sine=d=80'];
  const cues = ['-i', join(folder, 'one.srt'), '-map', '0', '-map', '1'];
  execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', ...sound, ...cues, '-c:a', 'alac', '-c:s', format, film]);
  const data = readFileSync(film);
  const times = await readCueTimes(container, async (start, length) => data.subarray(start, start + length));
  expect([...times]).toEqual([[2, { starts: [1500, 70_000], durations: [1500, 2250] }]]);
});

test('an index that claims billions of cues is ignored', async () => {
  const film = join(folder, 'liar.mp4');
  execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', '-i', join(folder, 'one.srt'), '-c:s', 'mov_text', film]);
  const data = readFileSync(film);
  data.writeUInt32BE(0xffff_ffff, data.lastIndexOf('stts') + 12);
  data.writeUInt32BE(9, data.lastIndexOf('stsz') + 8);
  expect(await readCueTimes('mp4', async (start, length) => data.subarray(start, start + length))).toEqual(new Map());
});

test.each(['matroska', 'mp4'])('a corrupt %s file has no cue times', async (container) => {
  const noise = Buffer.from(Array.from({ length: 4000 }, (_, index) => (index * 7919) % 256));
  expect(await readCueTimes(container, async (start, length) => noise.subarray(start, start + length))).toEqual(
    new Map(),
  );
});
