import { expect, PITCH } from './films';
import { expectPitch, open, plays, seek, test, told, wish } from './videoPage';

for (const [engine, path, cue] of [
  ['exo', 'films/film.mp4', null],
  ['exo', 'films/film.webm', null],
  ['exo', 'films/master.m3u8', 'Twelve'],
  ['exo', 'films/film.mpd', 'Twelve'],
  ['mpv', 'films/film.mkv', 'Twelve'],
  ['mpv', 'films/hevc.mp4', null],
  ['mpv', 'films/master.m3u8', null],
] as const) {
  test(`${engine} plays ${path}, in both languages and from any moment`, async ({ player, films }) => {
    const props = await open(player, films, engine, path, { selectedAudioTrack: { type: 'language', value: 'en' } });
    expect((await told(player, 'onLoad')).payload.duration).toBeCloseTo(20, 1);
    await plays(player, 0.2);
    await expectPitch(player, PITCH.eng);

    await wish(player, props, {
      selectedAudioTrack: { type: 'index', value: 1 },
      selectedTextTrack: cue ? { type: 'index', value: 0 } : { type: 'disabled' },
    });
    await expectPitch(player, PITCH.ger);

    await seek(player, 11.5);
    await told(player, 'onSeek', '{"seekTime":11.5}');
    if (cue) expect(Math.abs((await told(player, 'onTimedText', cue)).at - 12)).toBeLessThan(0.8);
    await plays(player, 11.9);
  });
}

test('whoever begins within a subtitle sees it, though the film is read from a later key frame', async ({
  player,
  films,
}) => {
  const source = { startPositionSeconds: 14.2 };
  await open(player, films, 'mpv', 'films/film.mkv', {
    source,
    paused: true,
    selectedTextTrack: { type: 'index', value: 0 },
  });
  await told(player, 'onTimedText', 'Twelve');
});

test('many seeks in a row end at the last one', async ({ player, films }) => {
  await open(player, films, 'mpv', 'films/film.mkv');
  await plays(player);
  await seek(player, ...Array.from({ length: 30 }, (_, index) => (index * 7) % 18), 9);
  await told(player, 'onSeek', '{"seekTime":9}');
  await plays(player, 9);
  expect((await told(player, 'onProgress')).payload.currentTime).toBeLessThan(12);
});
