import { expect, test, vi } from 'vitest';
import { FEED_FRAME, type FilmContents } from '../../../device/films/wire';
import { readFeed } from './adapters/feedFrames';
import { canPlayNatively, planFeed } from './adapters/formats';
import { bufferedUntil } from './bufferedUntil';
import { CueList, parseAssCue } from './cues';
import { containerFailure, hostFailure } from './failures';
import { chooseAudio, chooseText } from './tracks';

const stream = { isDefault: false, isForced: false, isHearingImpaired: false };
const film = (video: object, audio: object): FilmContents => ({
  container: 'matroska',
  duration: 60,
  video: [{ ...stream, stream: 0, codec: 'h264', width: 1920, height: 1080, ...video }],
  audio: [{ ...stream, stream: 1, codec: 'aac', channels: 2, ...audio }],
  text: [],
  chapters: [],
});
const browser = (type: string) => /avc1|mp4a|opus|vp09|mp3/.test(type);

test.each([
  ['keeps what the browser decodes', { profile: 'Main', level: 31 }, {}, false, false, 'avc1.4d001f, mp4a.40.2'],
  ['converts sound alone', {}, { codec: 'dts' }, false, true, 'avc1.640028, mp4a.40.2'],
  ['converts MP3, which Firefox leaves out of an MP4', {}, { codec: 'mp3' }, false, true, 'avc1.640028, mp4a.40.2'],
  ['keeps six channels in the usual order', {}, { channels: 6, layout: '5.1' }, false, false, 'avc1.640028, mp4a.40.2'],
  ['converts six channels in an order of their own', {}, { channels: 6 }, false, true, 'avc1.640028, mp4a.40.2'],
  [
    'converts a picture alone',
    { codec: 'hevc', profile: 'Main 10' },
    { codec: 'opus' },
    true,
    false,
    'avc1.640028, opus',
  ],
])('the feed %s', (_what, video, audio, convertsVideo, convertsAudio, formats) => {
  const contents = film(video, audio);
  const plan = planFeed(contents, contents.audio[0], undefined, browser);
  expect([plan.request.video?.convert, plan.request.audio?.convert]).toEqual([convertsVideo, convertsAudio]);
  expect(plan.type).toBe(`video/mp4; codecs="${formats}"`);
});

test.each([{ container: 'mpegts' }, { container: 'hls', duration: undefined, isLive: true }])(
  'the feed converts the sound of %j, which may have gaps',
  (changes) => {
    const contents = { ...film({}, {}), ...changes };
    expect(planFeed(contents, contents.audio[0], undefined, browser).request).toMatchObject({
      video: { convert: false },
      audio: { convert: true },
    });
  },
);

test('Firefox does not play a file by itself that it would read completely first', () => {
  const plain = () => [film({}, {}), film({}, { codec: 'opus' })].map((contents) => canPlayNatively(contents, 0));
  vi.stubGlobal('HTMLVideoElement', { prototype: { mozHasAudio: false } });
  expect(plain()).toEqual([false, true]);
  vi.stubGlobal('HTMLVideoElement', { prototype: {} });
  expect(plain()).toEqual([true, true]);
  vi.unstubAllGlobals();
});

test('bitmap subtitles are drawn into the converted video', () => {
  const contents = film({}, {});
  expect(planFeed(contents, contents.audio[0], 4, browser).request).toMatchObject({
    video: { convert: true },
    burn: 4,
  });
});

const tracks = [
  { language: 'eng', isDefault: false },
  { language: 'ger', isDefault: true },
  { language: 'ger', isDefault: false },
  { language: undefined, isDefault: false },
];
test.each([
  ['a language in another spelling', { type: 'language', value: 'en-GB' }, 0, 0],
  ['a language with a default of its own', { type: 'language', value: 'de' }, 1, 1],
  ['a language that is not there', { type: 'language', value: 'fr' }, 1, -1],
  ['a track', { type: 'index', value: 2 }, 2, 2],
  ['a track that is not there', { type: 'index', value: 9 }, 1, -1],
  ['nothing', { type: 'disabled' }, 1, -1],
] as const)('selecting %s', (_what, selection, audio, text) => {
  expect([chooseAudio(tracks, selection), chooseText(tracks, selection)]).toEqual([audio, text]);
});

test('cues may arrive in any order and repeatedly, and show at their own times', () => {
  const cues = new CueList(true);
  const feed = [
    '[Script Info]',
    'PlayResY: 360',
    '',
    '[Events]',
    'Dialogue: 0,0:00:10.00,0:00:12.00,Sign,,0,0,0,,{\\an8}Up\\Nhere',
  ];
  const [read, readBeside] = [cues.reader(), cues.reader()];
  for (const line of [...feed, ...feed]) read(line);
  readBeside('[Script Info]');
  read('Dialogue: 0,0:00:09.50,0:00:11.00,Default,,0,0,0,,First, then');
  expect(cues.at(10.5)).toEqual({
    text: 'First, then',
    topText: 'Up\nhere',
    ass: 'Dialogue: 0,0:00:09.50,0:00:11.00,Default,,0,0,0,,First, then\nDialogue: 0,0:00:10.00,0:00:12.00,Sign,,0,0,0,,{\\an8}Up\\Nhere',
    assHeader: '[Script Info]\nPlayResY: 360\n[Events]',
  });
  expect([0, 9.5, 10, 11, 12].map((time) => cues.nextChange(time))).toEqual([
    9.5,
    10,
    11,
    12,
    Number.POSITIVE_INFINITY,
  ]);
  expect(cues.times()).toEqual({ starts: [9500, 10000], durations: [1500, 2000] });
});

test('an event line may have a million unclosed braces, or spaces', () => {
  const braces = '{'.repeat(1e6);
  expect(parseAssCue(`Dialogue: 0,0:01,0:02,,,0,0,0,,{\\i1}${braces}`, false)?.text.length).toBe(braces.length);
  expect(parseAssCue(`Dialogue:${' '.repeat(1e6)}`, false)).toBeNull();
});

test('a container failure has nothing that looks like an HTTP status, and a host failure does', () => {
  const traffic = { bytes: 1_404_000, rate: 0, firstByteMs: 500, contentType: 'text/html' };
  expect(JSON.stringify(containerFailure('mpv', traffic))).not.toMatch(/404|500|null/);
  const failure = { status: 404, isFilm: true, loadMs: 12, server: 'nginx/1.2' };
  expect(hostFailure('mpv', { ...traffic, failure })).toMatchObject({
    httpStatus: 404,
    serverToken: 'nginx',
    loadMs: 12,
  });
});

test.each([true, false])('reads the same feed wherever the network cuts it (one buffer: %s)', async (isOfBytes) => {
  const frame = (kind: number, text: string) => {
    const body = new TextEncoder().encode(text);
    return [kind, 0, 0, 0, body.length, ...body];
  };
  const cue = { kind: 'cue', stream: 2, line: 'Καλημέρα' };
  const wire = [
    ...['moov', '', 'moof'].flatMap((text) => frame(FEED_FRAME.media, text)),
    ...frame(FEED_FRAME.message, JSON.stringify(cue)),
    ...frame(FEED_FRAME.media, 'mdat'),
  ];
  const read = async (size: number) => {
    let at = 0;
    const source: UnderlyingByteSource = {
      type: 'bytes',
      pull(controller) {
        controller.enqueue(new Uint8Array(wire.slice(at, at + size)));
        at += size;
        if (at >= wire.length) controller.close();
      },
    };
    const body = new ReadableStream(source);
    const parts = [];
    for await (const part of readFeed(new Response(isOfBytes ? body : body.pipeThrough(new TransformStream())))) {
      parts.push(part instanceof Uint8Array ? new TextDecoder().decode(part) : JSON.stringify(part));
    }
    return parts;
  };

  const whole = ['moovmoof', JSON.stringify(cue), 'mdat'];
  expect(await read(wire.length)).toEqual(whole);
  for (let size = 1; size < wire.length; size++) expect((await read(size)).join(''), `${size}`).toBe(whole.join(''));
});

test.each([
  [[[0, 45]], 20, true, 45],
  [[[0, 45]], 80, false, 80],
  // After a seek, the browser's estimate places the loaded range elsewhere.
  [
    [
      [0, 45],
      [88, 124],
    ],
    80,
    true,
    116,
  ],
  [
    [
      [0, 5],
      [30, 70],
    ],
    80,
    true,
    120,
  ],
  [[], 3, true, 3],
])('of the ranges %j, those at %d s (plays on: %s) reach until %d s', (ranges, position, playsOn, until) => {
  const [start, end] = [0, 1].map((side) => (at: number) => ranges[at]![side]!);
  expect(bufferedUntil({ length: ranges.length, start: start!, end: end! }, position, playsOn)).toBe(until);
});
