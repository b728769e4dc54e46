import { expect, test } from 'vitest';
import type { FilmContents } from '../../../../device/films/wire';
import type { CueList } from '../cues';
import type { MediaController } from '../mediaController';
import { FileCues } from './fileCues';
import type { OpenFilm } from './film';

test('a cue from the very start of the film is still shown after a seek into it', async () => {
  const lines = ['[Script Info]', '[Events]', 'Dialogue: 0,0:00:00.00,0:00:08.00,Default,,0,0,0,,Long ago'];
  const film = {
    cueTimes: async () => [{ starts: [0], durations: [8000] }],
    async *text() {
      yield* lines;
    },
  };
  let shown: CueList | null = null;
  const controller = { showCues: (cues: CueList | null) => (shown = cues), cuesChanged: () => {} };
  const contents = { container: 'matroska', text: [{ stream: 2, codec: 'ass' }] };
  const texts = new FileCues(
    controller as unknown as MediaController,
    film as unknown as OpenFilm,
    contents as unknown as FilmContents,
    new AbortController().signal,
  );
  texts.feedBegins(5);
  texts.select(0, 5);
  await expect.poll(() => shown?.at(5)).toMatchObject({ text: 'Long ago' });
});

test('the subtitles of an HLS film are read from the position on, and again after a reading without cues', async () => {
  const starts: number[] = [];
  const film = {
    cueTimes: async () => [],
    async *text(_stream: number, start: number, signal: AbortSignal) {
      starts.push(start);
      if (start < 500) await new Promise((_, reject) => signal.addEventListener('abort', reject));
      if (start > 600) yield 'Dialogue: 0,0:11:40.00,0:11:41.00,Default,,0,0,0,,Late';
    },
  };
  const controller = { showCues: () => {}, cuesChanged: () => {} };
  const contents = { container: 'hls', duration: 900, text: [{ stream: 2, codec: 'webvtt' }] };
  const texts = new FileCues(
    controller as unknown as MediaController,
    film as unknown as OpenFilm,
    contents as unknown as FilmContents,
    new AbortController().signal,
  );
  texts.select(0, 5);
  for (const at of [5, 300, 305, 600]) texts.readSeparately(at);
  await new Promise((resolve) => setTimeout(resolve));
  for (const at of [601, 50]) {
    texts.readSeparately(at);
    await new Promise((resolve) => setTimeout(resolve));
  }
  expect(starts).toEqual([5, 300, 600, 601]);
});
