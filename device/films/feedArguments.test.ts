import { spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { findProgram } from '../../server/findProgram.mjs';
import { feedArguments, PICTURE_PIPE } from './feedArguments';
import type { FilmContents } from './wire';

test('the first decoded picture is told at once, and not when the film has ended', async () => {
  const endless = { arguments: ['-nostdin', '-re', '-f', 'lavfi', '-i', 'testsrc2=s=64x64'], zero: 0 };
  const contents = { video: [{ stream: 0, codec: 'h264' }], audio: [], text: [] } as unknown as FilmContents;
  const request = { start: 0, video: { stream: 0, convert: true } };
  const args = feedArguments(endless, request, contents, { toneMap: false, checks: new Set(['cleanPicture']) });
  const child = spawn(findProgram('ffmpeg')!, args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  onTestFinished(() => void child.kill('SIGKILL'));
  let told = '';
  (child.stdio[PICTURE_PIPE] as Readable).on('data', (chunk) => {
    told += chunk;
  });
  await expect.poll(() => told).toMatch(/^0,/m);
});
