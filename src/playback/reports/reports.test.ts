import { expect, test } from 'vitest';
import { contentTypeClass, failureFields, mpvErrorToken, urlPathExtension } from './failureTokens';
import { formatPlaybackContext } from './playbackContext';
import { formatEvidenceStack, PlayerLogRing, scrubEvidenceText } from './playbackEvidence';

test.each([
  ['<p>Access denied</p> token=abc', 'Access denied token=<redacted>'],
  ['Authorization: Basic YW5u refused', 'authorization=<redacted> refused'],
  ['cannot open "My Holiday" or Holiday.MKV in films/ann', 'cannot open [x] or [x] in [x]'],
  ['no route to cdn.example.com', 'no route to [x]'],
])('%j is scrubbed to %j', (text, scrubbed) => expect(scrubEvidenceText(text)).toBe(scrubbed));

test("a chatty engine's newest lines are kept, behind the chain and the body", () => {
  const ring = new PlayerLogRing();
  for (let line = 1; line <= 40; line++) ring.add('Fatal', 'a b', `line ${line} ${'word '.repeat(60)}`, 0);
  const logs = ring.lines(3000);
  expect(logs).toHaveLength(30);
  expect(logs[0]).toMatch(/^-3s E other: line 11 /);
  const stack = formatEvidenceStack({ chain: ['Outer', 'not one', 'Inner'], body: '<h1>Gone</h1>', logs })!;
  expect(stack.length).toBeLessThanOrEqual(3800);
  expect(stack).toMatch(/^chain: Outer > Inner\nbody: Gone\nlog: -3s E other: line 2\d .*line 40 [^\n]*$/s);
});

test('tokens describe a kind without containing names', () => {
  const types = ['application/vnd.apple.mpegurl; charset=utf-8', 'video/mp2t', 'Text/HTML', 'image/png', ''];
  expect(types.map((type) => contentTypeClass(type))).toEqual(['playlist', 'video', 'html', 'other', undefined]);
  const urls = ['https://a.test/Film%20Name.MKV?a=b.c', 'https://a.test/v1.2/stream', 'https://a.tv', 'film.mkv'];
  expect(urls.map(urlPathExtension)).toEqual(['mkv', 'none', 'none', undefined]);
  const texts = ['libmpv could not open this source: loading failed.', 'Opening https://a.test failed', 'a.mkv is bad'];
  expect(texts.map(mpvErrorToken)).toEqual(['loading_failed', 'opening', undefined]);
});

test.each([
  ['mpv', { errorString: 'HTTP error 403', endReason: 'crash' }, 'mpv_err=http_error_403 kind=http end=unknown'],
  ['exo', { errorCode: 'ERROR_CODE_PARSING_CONTAINER_UNSUPPORTED', causeKind: 'odd' }, 'kind=unsupported'],
  [
    'exo',
    { cause: 'a.b.StuckPlayerException', causeMessage: 'Stuck buffering with no progress', causeChain: ['A', 'B'] },
    'cause=StuckPlayerException_buffering_no_progress root=B',
  ],
  ['exo', { serverToken: 'my-own-host', failedMime: 'audio/ac3', retryAfterS: 1e6 }, ''],
] as const)('an error of %s with %j adds %j', (engine, fields, line) => {
  const error = { errorCode: '', errorString: '', ...JSON.parse(JSON.stringify(fields)) };
  expect(formatPlaybackContext(failureFields(error, { engine, isCodecError: false, lastLog: undefined }))).toBe(line);
});

test('the oldest breadcrumbs are dropped if the line is too long', () => {
  const trail = Array.from({ length: 60 }, (_, index) => `crumb ${index}`).join(' · ');
  const line = formatPlaybackContext({
    source: 'my source=1|x',
    height: 719.6,
    rebuffers: -1,
    passthrough: false,
    trail,
  });
  expect(line).toMatch(/^src=my_source_1_x res=720p pass=0 trail=\[crumb 3\d · .* · crumb 59\]$/);
  expect(line.length).toBeLessThanOrEqual(340);
  expect(formatPlaybackContext({ engine: 'mpv', trail: 'x'.repeat(400) })).toBe('engine=mpv');
});
