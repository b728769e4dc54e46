import { expect, test } from 'vitest';
import { systemClock } from '#/core/clock';
import { addSecretBases } from '#/core/servers/secretBases';
import { fakeOpenResponse } from '../../../tests/support/subtitleFixtures';
import { joinBytes } from '../files/bytes';
import { createStreamProbe } from './streamProbe';

function host(
  file: Uint8Array,
  { status = 206, total = String(file.length), endsRanges = true, ip = '203.0.113.9' } = {},
) {
  const reads: { range: string; seen: { bytes: number; isClosed: boolean } }[] = [];
  const probe = createStreamProbe({
    clock: systemClock,
    async openHttp({ headers }) {
      const range = headers!.Range!.slice('bytes='.length);
      const [first = 0, last = 0] = range.split('-').map(Number);
      const body = [file.subarray(first, last + 1), ...(endsRanges ? [] : [file, file])];
      const { response, seen } = fakeOpenResponse(status, body, { 'content-range': `bytes ${range}/${total}` });
      reads.push({ range, seen });
      return { ...response, ip };
    },
  });
  return { reads, info: (url = 'https://host/film') => probe(url, {}) };
}

test('the hash sums both ends with overflow, and each end is read only once', async () => {
  const file = new Uint8Array(200_000).fill(0xff, 0, 8).fill(1, 199_992);
  const { reads, info } = host(file, { endsRanges: false });
  expect([await info().hash(), await info().hash(5), await info().size]).toEqual([
    '0101010101040e40',
    '0101010101040e40',
    200_000,
  ]);
  const seen = { bytes: 65_536, isClosed: true };
  expect(reads).toEqual([
    { range: '0-65535', seen },
    { range: '134464-199999', seen },
  ]);
});

test.each([
  ['the actual size takes precedence over a wrong hint', {}, 70_000, '0000000000020000'],
  ['the hint is used if the host sends no size', { total: '*' }, 131_072, '0000000000020000'],
  ['there is no hash without a size', { total: '*' }, null, null],
])('%s', async (_, results, knownSize, hash) => {
  expect(await host(new Uint8Array(131_072), results).info().hash(knownSize)).toBe(hash);
});

test.each([
  ['sent for a public host', 'https://host/a', '203.0.113.9', 131_072],
  ['not sent for a host in the home network', 'https://host/a', '192.168.1.5', null],
  ["sent for the user's own server", 'http://192.168.1.20:8096/a', '192.168.1.20', 131_072],
])('size and hash are %s', async (_, url, ip, size) => {
  addSecretBases(['http://192.168.1.20:8096']);
  const info = host(new Uint8Array(131_072), { ip }).info(url);
  expect([await info.size, await info.hash()]).toEqual([size, size && '0000000000020000']);
});

test('neither a response without ranges nor a playlist or a local file is read', async () => {
  const { reads, info } = host(new Uint8Array(131_072), { status: 200 });
  expect([await info().hash(), await info().mkvCues(), await info('file:///a.mkv').size]).toEqual([null, null, null]);
  expect(await info('https://host/hls/master?token=1').size).toBeNull();
  expect(reads).toEqual([{ range: '0-65535', seen: { bytes: 0, isClosed: true } }]);
});

const hex = (digits: string) => Buffer.from(digits, 'hex');
const number = (value: number) => hex(value.toString(16).padStart(8, '0'));
function element(id: string, ...content: Uint8Array[]) {
  const payload = joinBytes(content);
  return joinBytes([hex(id), number(0x10000000 + payload.length), payload]);
}
const point = (time: number, track: number, duration?: number) =>
  element(
    'bb',
    element('b3', number(time)),
    element('b7', element('f7', number(track)), ...(duration ? [element('b2', number(duration))] : [])),
  );

/** A segment of unknown size, whose index comes after the video data. */
function matroska(points: Uint8Array[]) {
  const contents = (at: number) =>
    element('114d9b74', element('4dbb', element('53ab', hex('1c53bb6b')), element('53ac', number(at))));
  const body = [element('1549a966', element('2ad7b1', number(500_000))), element('1f43b675', new Uint8Array(90_000))];
  const position = joinBytes([contents(0), ...body]).length;
  const cues = element('1c53bb6b', joinBytes(points));
  return joinBytes([element('1a45dfa3'), hex('1853806701ffffffffffffff'), contents(position), ...body, cues]);
}

test('the index of a Matroska file is read with three requests', async () => {
  const pictures = Array.from({ length: 21_000 }, (_, time) => point(time, 1));
  const { reads, info } = host(
    matroska([point(4000, 3, 200), point(3, 3, 100), point(2, 4, 2), point(4, 4), ...pictures]),
  );
  const index = await info().mkvCues();
  expect(index?.times.get(3)).toEqual({ starts: [2, 2000], durations: [50, 100] });
  expect(index?.times.get(4)).toEqual({ starts: [1, 2], durations: null });
  expect([index?.counts.get(1), index?.times.get(1)?.starts.length, reads.length]).toEqual([21_000, 20_000, 3]);
});

test.each([
  ['another kind of file', new Uint8Array(100_000).fill(0x81)],
  ['an index that is cut off', matroska([point(1, 1)]).slice(0, -1)],
  ['a broken cue point', matroska([point(1, 1), hex('bbff')])],
  ['a cue point with a part that exceeds it', matroska([element('bb', hex('b710ffffff'))])],
  ['an index over the cap', matroska([element('ec', new Uint8Array(4_200_000))])],
])('%s has no index', async (_, file) => {
  expect(await host(file).info().mkvCues()).toBeNull();
});
