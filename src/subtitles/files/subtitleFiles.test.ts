import { gzipSync, strFromU8, strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { wait } from '#/core/clock';
import { sha256Hex } from '#/core/values/sha256';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { fakeOpenResponse, finished } from '../../../tests/support/subtitleFixtures';
import type { OnlineSubtitle } from '../trackTypes';
import { joinBytes } from './bytes';
import { decodeSubtitleBytes } from './subtitleCharset';
import { loadSubtitleFile, readSubtitleFile } from './subtitleDownload';
import { SUBTITLE_ARCHIVE_CAP as CAP, unpackSubtitleBytes } from './subtitleUnpack';

const SRT = Array.from({ length: 900 }, (_, line) => `00:01,0 --> 00:02,0\nLine ${line ** 3}`).join('\n\n');
const text = strToU8(SRT);
const tooMuch = new Uint8Array(CAP + 1);

/** Overwrites a field of the first entry in a zip's directory. */
function withEntryField(zip: Uint8Array, offset: number, bytes: number[]): Uint8Array {
  zip.set(bytes, Buffer.from(zip).indexOf('PK\x01\x02') + offset);
  return zip;
}

test.each([
  ['plain text', text, SRT],
  ['text that starts like a zip', strToU8('PK is here'), 'PK is here'],
  ['gzip with a name', gzipSync(text, { filename: 'a.srt' }), SRT],
  ['gzip without its last bytes', gzipSync(text).slice(0, -8), SRT],
  ['gzip with a wrong size', gzipSync(text).fill(7, -8), SRT],
  ['gzip followed by megabytes', joinBytes([gzipSync(text), new Uint8Array(5_000_000).fill(7)]), SRT],
  ['gzip of stored blocks', gzipSync(strToU8(SRT.repeat(9)), { level: 0 }), SRT.repeat(9)],
  ['zip', zipSync({ 'readme.txt': strToU8('no'), subs: { 'Movie.SRT': text } }), SRT],
  ['a zip from a Mac', zipSync({ '__MACOSX/._a.srt': strToU8('no'), 'a.srt': text }), SRT],
  ['stored zip', zipSync({ 'a.ass': text }, { level: 0 }), SRT],
  ['a large file', tooMuch, 'too-large'],
  ['a gzip bomb', gzipSync(tooMuch), 'too-large'],
  ['a zip bomb', zipSync({ 'a.srt': tooMuch }), 'too-large'],
  ['a zip bomb with a wrong size', withEntryField(zipSync({ 'a.srt': tooMuch }), 24, [9, 0, 0, 0]), 'too-large'],
  ['half a gzip', gzipSync(text).slice(0, 2000), 'corrupt'],
  ['a damaged zip', zipSync({ 'a.srt': text }).fill(0x55, 900, 902), 'corrupt'],
  ['half a zip', zipSync({ 'a.srt': text }).slice(0, 2000), 'corrupt'],
  ['another method', withEntryField(zipSync({ 'a.srt': text, 'b.srt': text }), 10, [12]), 'unsupported'],
  ['a zip of other files', zipSync({ 'movie.sub': text }), 'no-subtitle-entry'],
])('unpacking %s', (_, bytes, outcome) => {
  const result = finished(unpackSubtitleBytes(bytes));
  expect(result.ok ? strFromU8(result.bytes) : result.reason).toBe(outcome);
});

test.each([
  [[0xc3, 0xa9], 'rus', 'é'],
  [[0xe9], 'fre', 'é'],
  [[0xe9], 'gre', 'ι'],
  [[0xc0, 0xe8], 'sr', 'Аи'],
  [[0xe0], 'lt', 'ą'],
  [[0xa1], 'th', 'ก'],
  [[0xb0, 0xa1], 'ko', '가'],
  [[0x82, 0xa0], 'ja', 'あ'],
  [[0xa4, 0xa2, 0xa4, 0xa4], 'ja', 'あい'],
  [[0xc4, 0xe3, 0xca, 0xc7], 'zh', '你是'],
  [[0xa7, 0x41, 0xac, 0x4f], 'zh', '你是'],
  [[0x41, 0, 0x42, 0], '', 'AB'],
  [[0, 0x41, 0, 0x42], '', 'AB'],
  [[0x65, 0xe8], 'sr-Latn', 'eč'],
  [[0xc7], 'Arabic', 'ا'],
  [[0xff, 0xfe, 0x41, 0, 0x42], '', 'A'],
  [[0xfe, 0xff, 0, 0x41], '', 'A'],
  [[0xef, 0xbb, 0xbf, 0xe9, 0x0a, 0x41], 'fre', '\uFFFD\nA'],
])('decodes the bytes %j in the language %j', (bytes, language, decoded) => {
  expect(finished(decodeSubtitleBytes(Uint8Array.from(bytes), language)).text).toBe(decoded);
});

test.each([
  ['rus', 'Я не знаю, что тебе сказать.', ['windows-1251', 'koi8-r', 'ibm866']],
  ['ukr', 'Ми їх чекали цілий вечір.', ['windows-1251', 'koi8-u']],
  ['pol', 'Są tu, żeby coś znaleźć.', ['windows-1250', 'iso-8859-2']],
  ['cze', 'Když přijdeš, něco uvidíš.', ['windows-1250', 'iso-8859-2']],
  ['slo', 'Žiaľ, príliš ďaleko »odtiaľ«.', ['windows-1250']],
  ['srp', 'Ћути, Ђорђе.', ['windows-1251']],
  ['srp', 'Ćuti, Đorđe.', ['windows-1250', 'iso-8859-2']],
  ['ara', 'لا أعرف ماذا أقول لك اليوم', ['windows-1256', 'iso-8859-6']],
])('%s: "%s" is decoded from each of %j', (language, line, charsets) => {
  for (const charset of charsets) {
    const table = new TextDecoder(charset).decode(Uint8Array.from({ length: 256 }, (_, byte) => byte));
    const bytes = Uint8Array.from(line, (character) => table.indexOf(character));
    expect(finished(decodeSubtitleBytes(bytes, language)).text).toBe(line);
  }
});

test('a single invalid byte does not change the charset of a UTF-8 file', () => {
  const bytes = joinBytes([strToU8('Où ça ? '.repeat(20)), Uint8Array.of(0xe9)]);
  expect(finished(decodeSubtitleBytes(bytes, 'fre')).text).toBe(`${'Où ça ? '.repeat(20)}\uFFFD`);
});

test('a long file is decoded in pieces without splitting characters', () => {
  const line = 'a🎵'.repeat(50_000);
  const whole = `00:01,0 --> 00:02,0\n${line}`;
  const file = finished(readSubtitleFile(strToU8(whole), 'eng'));
  expect([file?.cues[0]?.text === line, file?.textKey]).toEqual([true, sha256Hex(whole).slice(0, 16)]);
});

const entry = { downloadUrl: 'https://host/a.srt', languageCode: 'eng' } as OnlineSubtitle;

function* endless() {
  for (;;) yield new Uint8Array(65_536);
}

test.each([
  ['a refusal', fakeOpenResponse(429, [text]), 0, 'refused'],
  ['a file of a host that is down', fakeOpenResponse(503, [text]), 0, null],
  ['a file that is gone', fakeOpenResponse(404, [text]), 0, 'unusable'],
  ['a page instead of the file', fakeOpenResponse(200, [strToU8('<html>')]), 6, 'unusable'],
  ['the login page of a captive portal', fakeOpenResponse(200, [strToU8('<html>')]), 6, null, true],
  ['a broken file from a local host without internet', fakeOpenResponse(200, [strToU8('?')]), 1, 'unusable', true],
  ['a declared length over the cap', fakeOpenResponse(200, endless(), { 'content-length': '6000000' }), 0, 'unusable'],
  ['an endless response', fakeOpenResponse(200, endless()), CAP + 65_536, 'unusable'],
])('%s is not loaded', async (_, { response, seen }, bytes, outcome, isClosed = false) => {
  const { clock } = createSimulatedTime(0);
  const source = { clock, openHttp: async () => response, isNetworkClosed: async () => isClosed };
  expect(await loadSubtitleFile(entry, new AbortController().signal, source)).toBe(outcome);
  expect(seen).toEqual({ bytes, isClosed: true });
});

test.each([
  [60, true],
  [600, false],
])('a slow response of %i seconds is read: %s', async (seconds, isRead) => {
  const { clock, pass } = createSimulatedTime(0);
  async function* drips() {
    for (let second = 0; second < seconds; second += 10) {
      await wait(clock, 10_000);
      yield text;
    }
  }
  const openHttp = async () => fakeOpenResponse(200, drips()).response;
  const source = { clock, openHttp, isNetworkClosed: async () => false };
  const file = loadSubtitleFile(entry, new AbortController().signal, source);
  await pass(700_000);
  expect((await file) !== null).toBe(isRead);
});
