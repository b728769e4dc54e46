import { expect, test } from 'vitest';
import { ownAddresses } from './playlists';

const own = (address: string) => `/film/t/${address.replace('://', '/')}`;
const host = 'https://cdn.example/a/master.m3u8';

test.each([
  ['beside the playlist', 'video/1.ts?x=1', 'video/1.ts?x=1'],
  ['from the root', '/b/1.ts', '/film/t/https/cdn.example/b/1.ts'],
  ['above the root', '../../../1.ts', '/film/t/https/cdn.example/1.ts'],
  ['that is a raw connection', 'tcp://127.0.0.1:6379', 'refused'],
  ['on another host', 'http://other.example/1.ts?k=a&b', '/film/t/http/other.example/1.ts?k=a&b'],
])('a segment %s', (_where, address, expected) => {
  expect(ownAddresses(`#EXTM3U\n#EXTINF:4,\n${address}\n`, host, own)).toBe(`#EXTM3U\n#EXTINF:4,\n${expected}\n`);
});

test('the keys and tracks that a playlist names are led as well, and nothing else in it changes', () => {
  const line = '#EXT-X-KEY:METHOD=AES-128,URI="https://keys.example/1",IV=0x0';
  expect(ownAddresses(`#EXTM3U\n${line}`, host, own)).toContain('URI="/film/t/https/keys.example/1",IV=0x0');
});

test('a DASH manifest keeps its templates', () => {
  const manifest =
    '<MPD xmlns="urn:x"><BaseURL>https://b.example/v/?a=1&amp;b=2</BaseURL><SegmentTemplate media="/s/$Number%05d$.m4s" initialization="i.mp4"/></MPD>';
  expect(ownAddresses(manifest, host, own)).toBe(
    '<MPD xmlns="urn:x"><BaseURL>/film/t/https/b.example/v/?a=1&amp;b=2</BaseURL><SegmentTemplate media="/film/t/https/cdn.example/s/$Number%05d$.m4s" initialization="i.mp4"/></MPD>',
  );
});

test.each([
  ['blanks', `<MPD ><BaseURL>${' '.repeat(1_000_000)}<x`],
  ['open tags', `<MPD >${'<BaseURL'.repeat(1_000_000)}`],
])('a manifest full of %s does not hold the companion up', (_what, manifest) => {
  expect(ownAddresses(manifest, host, own).length).toBe(manifest.length);
});

test('a playlist that would swell beyond all measure is refused', () => {
  const deep = `https://cdn.example/${'a'.repeat(8000)}/b/master.m3u8`;
  expect(() => ownAddresses(`#EXTM3U\n${'../a\n'.repeat(20_000)}`, deep, own)).toThrow('too large');
});
