import { afterAll, expect, test } from 'vitest';
import { startTestCompanion } from '../../testCompanion';
import { Film } from '../film';
import { eventsOf, listPlaylistTexts, readPlaylistText } from './playlistTexts';

const { startHost, stop } = await startTestCompanion();
afterAll(stop);

test.each([
  ['its own times', '', '00:02.000 --> 01:00:04.500\nTwo', '0:00:02.00,1:00:04.50,Default,,0,0,0,,Two'],
  [
    'times on the clock of the picture',
    'X-TIMESTAMP-MAP=LOCAL:00:00:01.000,MPEGTS:1800000',
    'name\r\n00:02.000 --> 00:04.000 line:5%\r\n<i>You</i> &amp; I\r\nare two',
    '0:00:11.00,0:00:13.00,Default,,0,0,0,,{\\an8}You & I\\Nare two',
  ],
])('a segment with %s', (_what, map, cue, event) => {
  expect(eventsOf(`WEBVTT\n${map}\n\nNOTE no cue\n\n${cue}\n`, 10)).toBe(`Dialogue: 0,${event}\n`);
});

test("subtitles come with the film's headers and cookies, from where the viewer is, and past an expired link and a missing segment", async () => {
  const master = (address: string) =>
    `#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,URI="a"\n#EXT-X-MEDIA:TYPE=SUBTITLES,NAME="Signs, songs",FORCED=YES,URI="${address}"`;
  const cue = (words: string) => `WEBVTT\n\n00:00.000 --> 00:01.000\n${words}\n`;
  const files: Record<string, string> = {
    '/film.m3u8': master('de/all'),
    '/de/all': `#EXTM3U\n${['one', 'two', 'gone', 'four'].map((name) => `#EXTINF:6,\n${name}\n`).join('')}`,
    '/de/one': cue('One'),
    '/de/two': cue('Two'),
    '/de/four': cue('Four'),
  };
  const host = await startHost(({ url = '', headers }, response) => {
    if (url === '/film.m3u8') response.setHeader('set-cookie', 'a=b');
    else if (headers.cookie !== 'a=b') return void response.writeHead(403).end();
    response.writeHead(files[url] && headers['x-key'] === 'open' ? 200 : 404).end(files[url]);
  });
  const film = new Film({ url: `${host}/film.m3u8`, headers: { 'x-key': 'open' } }, '');
  film.playlists.master = { url: film.source.href, text: master('expired') };
  const tracks = listPlaylistTexts(film);
  expect(tracks).toMatchObject([{ title: 'Signs, songs', isForced: true, isDefault: false }]);
  let events = '';
  for await (const more of readPlaylistText(film, tracks[0]!.stream, 7, film.ended)) events += more;
  expect(events.match(/\w+$/gm)).toEqual(['Two', 'Four', 'One']);
});

test("a reading that is aborted doesn't wait for a host that limits requests", async () => {
  const ends = new AbortController();
  const host = await startHost((_request, response) => {
    response.writeHead(429).end();
    setTimeout(() => ends.abort(), 50);
  });
  const film = new Film({ url: `${host}/film.m3u8`, headers: {} }, '');
  await expect(readPlaylistText(film, 10_000, 0, ends.signal).next()).resolves.toMatchObject({ done: true });
});
