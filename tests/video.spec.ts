import { expect, PITCH, test } from './films';
import { expectPitch, open, pictureTime, pictureTimeAt, seek, teachClock, told, wish } from './videoPage';

test.beforeEach(({ page }) => teachClock(page));

for (const [engine, path, cue] of [
  ['exo', 'films/film.mp4', null],
  ['exo', 'films/film.webm', null],
  ['exo', 'films/master.m3u8', 'Twelve'],
  ['exo', 'films/film.mpd', 'Twelve'],
  ['mpv', 'films/film.mkv', 'Twelve'],
  ['mpv', 'films/hevc.mp4', null],
  ['mpv', 'films/master.m3u8', null],
] as const) {
  test(`${engine} plays ${path}, in both languages and from any moment`, async ({ page, films }) => {
    const props = await open(page, films, engine, path, { selectedAudioTrack: { type: 'language', value: 'en' } });
    await expect.poll(() => told(page, 'onLoad')).toMatch(/"duration":(20|19.99)/);
    await expect.poll(() => pictureTime(page)).toBeGreaterThan(0.5);
    await expectPitch(page, PITCH.eng);

    await wish(page, props, {
      selectedAudioTrack: { type: 'index', value: 1 },
      selectedTextTrack: cue ? { type: 'index', value: 0 } : { type: 'disabled' },
    });
    await expectPitch(page, PITCH.ger);

    await seek(page, 11.5);
    await expect.poll(() => told(page, 'onSeek')).toBe('{"seekTime":11.5}');
    const shown = cue ? await pictureTimeAt(page, cue) : 12;
    expect(Math.abs(shown - 12)).toBeLessThan(0.8);
    await expect.poll(() => pictureTime(page)).toBeGreaterThan(11.9);
  });
}
