import { expect, test } from 'vitest';
import { Playlists } from './playlists';

const HOST = 'https://cdn.example/a/master.m3u8';
const NOWHERE = '/film/none/none/none/none';
const pathOf = (address: string) => `/film/t/${address.replace('://', '/')}`;
const create = () => new Playlists(pathOf, pathOf);
const rewrite = (text: string, start = 0) => create().rewrite(text, HOST, { variant: 0, start })?.text;

test.each([
  ['beside the playlist', 'video/1.ts?x=1', '/film/t/https/cdn.example/a/video/1.ts?x=1'],
  ['from the root', '/b/1.ts', '/film/t/https/cdn.example/b/1.ts'],
  ['above the root', '../../../1.ts', '/film/t/https/cdn.example/1.ts'],
  ['on another host', 'http://other.example/1.ts?k=a&b', '/film/t/http/other.example/1.ts?k=a&b'],
  ['that is a raw connection', 'tcp://127.0.0.1:6379?listen=1', NOWHERE],
  ['that is a file', 'file:///downloads/1.ts', NOWHERE],
])('a segment %s', (_where, address, expected) => {
  expect(rewrite(`#EXTM3U\n#EXTINF:4,\n${address}\n`)).toContain(`\n#EXTINF:4,\n${expected}\n`);
});

test.each(['"https://keys.example/1"', "'https://keys.example/1'", 'https://keys.example/1'])(
  'a key named as %s comes through the companion',
  (address) => {
    expect(rewrite(`#EXTM3U\r#EXT-X-KEY:METHOD=AES-128,URI=${address},IV=0x0`)).toBe(
      '#EXTM3U\n#EXT-X-KEY:URI="/film/t/https/keys.example/1",METHOD=AES-128,IV=0x0\n',
    );
  },
);

test('a finished playlist begins with the segment that holds the start, and keeps its key and numbers', () => {
  const segments = ['a', 'b', 'c'].map((name) => `#EXTINF:10,\n#EXT-X-BYTERANGE:5\n/${name}.ts\n`).join('');
  const live = `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:7\n#EXT-X-KEY:METHOD=AES-128,URI="/k"\n${segments}`;
  expect(rewrite(`${live}#EXT-X-ENDLIST`, 25)?.split('\n')).toEqual([
    '#EXTM3U',
    '#EXT-X-MEDIA-SEQUENCE:9',
    '#EXT-X-KEY:URI="/film/t/https/cdn.example/k",METHOD=AES-128',
    '#EXTINF:10,',
    '#EXT-X-BYTERANGE:5@10',
    '/film/t/https/cdn.example/c.ts',
    '#EXT-X-ENDLIST',
    '',
  ]);
  expect(rewrite(live, 25)).toBe(rewrite(live));
});

test('ffmpeg gets no subtitles of an HLS film', () => {
  const media = '#EXT-X-MEDIA:TYPE=AUDIO,URI="a.m3u8"\n#EXT-X-MEDIA:TYPE=SUBTITLES,URI="s.m3u8"\n';
  const read = (isForProgram: boolean) =>
    create()
      .rewrite(`#EXTM3U\n${media}`, HOST, { variant: 0, start: 0 }, isForProgram)
      ?.text.match(/TYPE=\w+/g);
  expect([read(false), read(true)]).toEqual([['TYPE=AUDIO', 'TYPE=SUBTITLES'], ['TYPE=AUDIO']]);
});

test('ffmpeg gets the best variant of an HLS film, once with each sound', () => {
  const sounds = ['low', 'stereo', 'surround', 'unused'].map((id) => `#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="${id}"\n`);
  const variants = [
    ['640x360', 'low'],
    ['1920x1088', 'stereo'],
    ['1920x1088', 'surround'],
    ['1920x1088', 'stereo'],
    ['3840x2160', 'low'],
  ].map(([size, sound], at) => `#EXT-X-STREAM-INF:RESOLUTION=${size},AUDIO="${sound}"\n${at}.m3u8\n`);
  const master = ['#EXTM3U\n', ...sounds, ...variants].join('');
  const text = create().rewrite(master, HOST, { variant: 0, start: 0 }, true)?.text;
  expect(text?.match(/(?<=GROUP-ID=")\w+|\w+(?=\.m3u8)/g)).toEqual(['stereo', 'surround', 'unused', '1', '2']);
});

test('a DASH manifest keeps its templates', () => {
  const manifest =
    '<MPD xmlns="urn:x"><BaseURL>https://b.example/v/?a=1&amp;b=2</BaseURL><SegmentTemplate media="/s/$Number%05d$.m4s" initialization="i.mp4"/></MPD>';
  expect(rewrite(manifest)).toContain(
    '<MPD xmlns="urn:x"><BaseURL>/film/t/https/b.example/v/?a=1&amp;b=2</BaseURL><SegmentTemplate media="/film/t/https/b.example/s/$Number%05d$.m4s" initialization="i.mp4">',
  );
});

test.each([
  ['$Time$.m4s', ''],
  ['$Number$-$Time$.m4s', ' startNumber="5"'],
])('segments named %s start at number "%s"', (media, start) => {
  const manifest = `<MPD xmlns="urn:x"><SegmentTemplate media="s/${media}" startNumber="5"/></MPD>`;
  expect(rewrite(manifest)).toContain(`<SegmentTemplate media="s/${media}"${start}>`);
});

test('a DASH manifest may contain errors that players accept', () => {
  const manifest =
    '\uFEFF\n<!DOCTYPE MPD [<!ENTITY cdn "x">]><!-- a -- b & --><MPD id="&cdn;"><BaseURL><![CDATA[http://b.example/?a&b]]></BaseURL><SegmentTemplate media="/s?a=1&b=2&amp;c"/></MPD>';
  const written =
    '<MPD id="&amp;cdn;"><BaseURL>/film/t/http/b.example/?a&amp;b</BaseURL><SegmentTemplate media="/film/t/http/b.example/s?a=1&amp;b=2&amp;c"></SegmentTemplate></MPD>';
  expect(rewrite(manifest)?.split('\n')[1]).toBe(written);
});

test.each([
  ['blanks', `<MPD ><BaseURL>${' '.repeat(1_000_000)}<x`],
  ['open tags', `<MPD >${'<BaseURL'.repeat(1_000_000)}`],
  ['lines', `#EXTM3U\n${'#\n'.repeat(1_000_000)}`],
  ['addresses that swell', `#EXTM3U\n#EXT-X-DEFINE:NAME="a",VALUE="${'a'.repeat(8000)}"\n${'{$a}\n'.repeat(20_000)}`],
])('a playlist full of %s is refused', (_what, playlist) => {
  expect(rewrite(playlist)).toBeUndefined();
});

test('a film of ten hours may have several variants with short segments and long addresses', () => {
  const playlists = create();
  const variant = `#EXTM3U\n${`#EXTINF:3,\n/${'a'.repeat(800)}.ts\n`.repeat(12_000)}`;
  const isTaken = (number: number) => playlists.rewrite(variant, HOST, { variant: number, start: 0 }) !== null;
  expect([1, 2, 3].map(isTaken)).toEqual([true, true, true]);
});

test('the playlists of a film share one budget, and a live one that is read again counts once', () => {
  const playlists = create();
  const variant = `#EXTM3U\n${'a.ts\n'.repeat(60_000)}`;
  const isTaken = (number: number) => playlists.rewrite(variant, HOST, { variant: number, start: 0 }) !== null;
  expect([1, 1, 2, 3].map(isTaken)).toEqual([true, true, true, false]);
  expect(playlists.isTooLarge).toBe(true);
});
