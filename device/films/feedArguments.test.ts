import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { findProgram } from '../../server/findProgram.mjs';
import { featuresOf, feedArguments, PICTURE_PIPE } from './feedArguments';
import type { FilmContents } from './wire';

const ffmpeg = findProgram('ffmpeg') as string;

test('the first decoded frame is reported at once, not at the end of the film', async () => {
  const endless = { arguments: ['-nostdin', '-re', '-f', 'lavfi', '-i', 'testsrc2=s=64x64'], zero: 0 };
  const contents = { video: [{ stream: 0, codec: 'h264' }], audio: [], text: [] } as unknown as FilmContents;
  const request = { start: 0, video: { stream: 0, convert: true } };
  const args = feedArguments(endless, request, contents, await featuresOf(ffmpeg), new Set(['cleanPicture']));
  const child = spawn(ffmpeg, args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  onTestFinished(() => void child.kill('SIGKILL'));
  let sent = '';
  (child.stdio[PICTURE_PIPE] as Readable).on('data', (chunk) => {
    sent += chunk;
  });
  await expect.poll(() => sent).toMatch(/^0,/m);
});

test('a burned-in subtitle does not hold back the video until the next one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kinzo-gap-'));
  const write = (name: string, content: string | Buffer) => writeFileSync(join(folder, name), content);
  // An empty bitmap subtitle at one second.
  const [shown, end] = ['5047 00015f90 00000000 16 000b 0140 00b4 10 0001 80 000000', '5047 00015f90 00000000 80 0000'];
  write('drawn.sup', Buffer.from((shown + end).replaceAll(' ', ''), 'hex'));
  write('text.srt', '1\n00:00:01,000 --> 00:00:02,000\nOne\n');
  const sources = '-f lavfi -i testsrc2=s=64x64:r=5:d=120 -i drawn.sup -i text.srt -map 0 -map 1 -map 2';
  const film = `-loglevel error ${sources} -c:v libx264 -c:s copy film.mkv`;
  execFileSync(ffmpeg, film.split(' '), { cwd: folder });
  const contents = {
    container: 'matroska,webm',
    duration: 120,
    video: [{ stream: 0, codec: 'h264' }],
    audio: [],
    text: [
      { stream: 1, codec: 'hdmv_pgs_subtitle', isBitmap: true },
      { stream: 2, codec: 'subrip', isBitmap: false },
    ],
  } as unknown as FilmContents;
  const request = { start: 0, video: { stream: 0, convert: true }, burn: 1 };
  const input = { arguments: ['-nostdin', '-readrate', '2', '-i', join(folder, 'film.mkv')], zero: 0 };
  const args = feedArguments(input, request, contents, await featuresOf(ffmpeg), new Set(['keyFrame']));
  const child = spawn(ffmpeg, args, { stdio: ['ignore', 'pipe', 'ignore', 'pipe', 'pipe', 'pipe'] });
  onTestFinished(() => void child.kill('SIGKILL'));
  let bytes = 0;
  child.stdout!.on('data', (chunk: Buffer) => {
    bytes += chunk.length;
  });
  await expect.poll(() => bytes, { timeout: 30_000 }).toBeGreaterThan(40_000);
});

test('interlaced video is deinterlaced', async () => {
  const run = (args: string[], input?: Buffer) => spawnSync(ffmpeg, args, { input, maxBuffer: 1e8 });
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=r=50:d=2', '-vf', 'tinterlace=interleave_top'];
  const tape = run([...picture, '-c:v', 'mpeg2video', '-flags', '+ilme+ildct', '-f', 'mpeg', '-']).stdout;
  const contents = { video: [{ stream: 0, codec: 'mpeg2video' }], audio: [], text: [] } as unknown as FilmContents;
  const request = { start: 0, video: { stream: 0, convert: true } };
  const input = { arguments: ['-i', '-'], zero: 0 };
  const args = feedArguments(input, request, contents, await featuresOf(ffmpeg), new Set());
  const look = run(['-i', '-', '-vf', 'idet', '-f', 'null', '-'], run(args, tape).stdout);
  const [, whole] = /.*Multi frame detection:.*Progressive: *(\d+)/s.exec(String(look.stderr)) ?? [];
  expect(Number(whole)).toBeGreaterThan(40);
});

test.each([0, 1])('sound that begins after %i s stays in step when its channel layout changes', async (late) => {
  const run = (args: string[], input?: Buffer) =>
    spawnSync(ffmpeg, ['-loglevel', 'error', ...args], { input, maxBuffer: 1e8 }).stdout;
  const part = (channels: string) =>
    run(['-f', 'lavfi', '-i', 'sine=d=2', '-ac', channels, '-c:a', 'ac3', '-f', 'ac3', '-']);
  const audio = [{ stream: 0, codec: 'ac3', channels: 2 }];
  const contents = { video: [], audio, text: [] } as unknown as FilmContents;
  const request = { start: 0, audio: { stream: 0, convert: true, start: late } };
  const input = { arguments: ['-copyts', '-itsoffset', String(late), '-f', 'ac3', '-i', '-'], zero: 0 };
  const args = feedArguments(input, request, contents, await featuresOf(ffmpeg), new Set());
  const feed = run(args, Buffer.concat([part('2'), part('6')]));
  // Without timestamps, so that surplus silence counts.
  const samples = run(['-i', '-', '-ac', '1', '-ar', '8000', '-f', 's8', '-'], feed);
  expect(samples.length / 8000).toBeCloseTo(late + 4, 0);
  expect(samples.findIndex((sample) => sample > 2 && sample < 254) / 8000).toBeCloseTo(late, 0);
});

test('the late AAC sound of an HLS playlist stays in step', async () => {
  const cwd = mkdtempSync(join(tmpdir(), 'kinzo-late-'));
  const run = (args: string[], input?: Buffer) =>
    spawnSync(ffmpeg, ['-loglevel', 'error', ...args], { cwd, input, maxBuffer: 1e8 }).stdout;
  // Silent for its first second.
  const sound = ['-itsoffset', '2', '-f', 'lavfi', '-i', 'aevalsrc=gt(t\\,1)*sin(3000*t):s=16000:d=3'];
  run(['-f', 'lavfi', '-i', 'testsrc2=s=64x64:d=5', ...sound, '-c:a', 'aac', '-f', 'hls', 'film.m3u8']);
  const audio = [{ stream: 1, codec: 'aac', channels: 1 }];
  const contents = { video: [], audio, text: [] } as unknown as FilmContents;
  const request = { start: 0, audio: { stream: 1, convert: true, start: 2 } };
  const input = { arguments: ['-itsoffset', '0.001', '-i', 'film.m3u8'], zero: 0 };
  const feed = run(feedArguments(input, request, contents, await featuresOf(ffmpeg), new Set()));
  const samples = run(['-i', '-', '-ar', '8000', '-f', 's8', '-'], feed);
  // The encoder's delay precedes the sound.
  const delay = 1024 / 48_000;
  expect(samples.findIndex((sample) => sample > 9 && sample < 247) / 8000 - delay).toBeCloseTo(3, 1);
});

test.each([
  ['4.3', '-vsync              video sync method', '-vsync'],
  ['7.1', '-vsync <>           deprecated, use -fps_mode\n-fps_mode[:<stream_spec>]  set framerate mode', '-fps_mode'],
  ['9.0', '-fps_mode[:<stream_spec>]  set framerate mode', '-fps_mode'],
])('ffmpeg %s gets the newest frame rate option that it lists', async (version, help, option) => {
  const program = join(mkdtempSync(join(tmpdir(), 'kinzo-ffmpeg-')), version);
  writeFileSync(program, `#!/bin/sh\necho '${help}'\n`, { mode: 0o755 });
  expect(await featuresOf(program)).toMatchObject({ frameRateOption: option });
});
