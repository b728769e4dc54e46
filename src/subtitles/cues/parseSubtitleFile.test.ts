import { expect, test } from 'vitest';
import { finished } from '../../../tests/support/subtitleFixtures';
import { assEventsToCueText } from './parseAss';
import { parseSubtitleFile } from './parseSubtitleFile';

const parse = (text: string) => finished(parseSubtitleFile(text));
const shown = (text: string) => parse(text).map((cue) => `${cue.region} ${cue.text}`);

test.each([
  ['{\\an8}Hello', ['top Hello']],
  ['{\\an5}Hello', ['bottom Hello']],
  ['\\h\\hOne\\NTwo', ['bottom One\nTwo']],
  ['Dialogue: Ann', ['bottom Dialogue: Ann']],
  ['<i> One </i>\r\n<font color="red">Two</font>', ['bottom One\nTwo']],
  ['&lt;i&gt; &amp;lt; <> a < b', ['bottom <i> &lt; <> a < b']],
  ['&rlm;שלום!', ['bottom \u200Fשלום!']],
  ['<i></i>', []],
  ['One\n \n2\n00:00:03,000 --> 00:00:04,000\nTwo', ['bottom One', 'bottom Two']],
  ['One\n \nand more', ['bottom One\n\nand more']],
  ['One\r\r\nTwo\r\r\n\r\r\n2\r\r\n00:00:03,000 --> 00:00:04,000\r\r\n3', ['bottom One\nTwo', 'bottom 3']],
  [
    'One\n2\n00:00:03,000 --> 00:00:04,000\nTwo\n00:00:05,000 --> 00:00:06,000\n3',
    ['bottom One', 'bottom Two', 'bottom 3'],
  ],
])('the SRT text %j', (text, cues) => {
  expect(shown(`\uFEFF1\r\n00:00:01,000 --> 00:00:02,000\r\n${text}\r\n`)).toEqual(cues);
});

test('reads the time formats found in files, and skips blocks without a time', () => {
  const cues = parse('01:02,5 --> 1:02:03.4\na\n\n00:00:01 --> 00:00:02\nb\n\nc\n\n00:00:01.5000 --> 0:0:2,05 X1:4\nd');
  expect(cues.map(({ start, end }) => [start, end])).toEqual([
    [62.5, 3723.4],
    [1.5, 2.05],
  ]);
});

test.each([
  ['line:0', 'top'],
  ['line:-1', 'bottom'],
  ['align:start line:10%', 'top'],
  ['line:50%', 'bottom'],
  ['line:auto', 'bottom'],
])('the WebVTT setting %s', (setting, region) => {
  expect(shown(`WEBVTT\n\nNOTE a note\n\nid\n00:01.000 --> 00:02.000 ${setting}\n<v Ann>Hi`)).toEqual([`${region} Hi`]);
});

const HEADER = `[Script Info]\nPlayResX: 1920\nPlayResY: 1080\n[V4+ Styles]\nFormat: Name, Alignment
Style: Default,2\nStyle: Sign,8\n[Events]\n`;
const event = (text: string, style = 'Default', start = '0:00:01.5') =>
  `Dialogue: 0,${start},0:00:09.05,${style},,0,0,0,,${text}`;

test.each([
  [event('Hi, there\\Nmy\\hfriend'), ['bottom Hi, there\nmy\u00A0friend']],
  [event('a', 'sign'), ['top a']],
  [event('a', 'Unknown'), ['bottom a']],
  [event('{\\an8\\pos(960,1000)}a'), ['bottom a']],
  [event('{\\pos(960,500)}a'), []],
  [event('{\\pos(x)}a'), []],
  [event('{\\move(1,1,9,9)}a'), []],
  [event('{\\p1}m 0 0 l 10 10{\\p0}'), []],
  [event('{\\a6}a'), ['top a']],
  [event('{\\a10}a'), []],
  [event('{\\an8}{\\an2\\alpha&H80&}a'), ['bottom a']],
  [event('a', 'Default', 'soon'), []],
  [event('a').replace('Dialogue', 'Comment'), []],
  [event('{\\pos(960,1000)}la').replace(',,{', ',fx,{'), []],
  [event('再见').replace(',,再', ',fx,再'), ['bottom 再见']],
  [`[Fonts]\n${event('a')}`, []],
  [`${event('late', 'Default', '0:00:05')}\n${event('early')}`, ['bottom early', 'bottom late']],
])('the ASS event %j', (events, cues) => {
  expect(shown(HEADER + events)).toEqual(cues);
});

test('supports a leading comment, many styles, the older numbering of alignments, and any order of columns', () => {
  const styles = '\nStyle: Default,6'.repeat(200);
  const file = `; a comment\n[Script Info]\n[V4 Styles]\nFormat: Name, Alignment${styles}
[Events]\nFormat: Style, End, Start, Text\nDialogue: Default,0:00:02.05,0:00:01.5,a, b`;
  expect(parse(file)).toEqual([{ start: 1.5, end: 2.05, text: 'a, b', region: 'top' }]);
});

test('embedded events that are only signs give no text, and text without events gives null', () => {
  const layers = `${event('a')}\n${event('{\\blur2}a')}\n${event('b', 'Sign')}`;
  expect(assEventsToCueText(layers, HEADER)).toEqual({ bottom: 'a', top: 'b' });
  expect(assEventsToCueText(event('{\\an5}a'), '')).toEqual({ bottom: null, top: null });
  expect(assEventsToCueText('a', HEADER)).toBeNull();
});

test.each(['<', '{\\', '1', ' ', '\n ', ','])('a megabyte of %j is parsed quickly', (piece) => {
  const flood = piece.repeat(1_000_000 / piece.length);
  expect(parse(`${flood} --> ${flood}\n\n00:01,0 --> 00:02,0\na${flood}a`)).toHaveLength(1);
  expect(parse(`${HEADER}${event('a', 'Default', flood)}\n${event(`a${flood}a`)}`)).toHaveLength(1);
});
