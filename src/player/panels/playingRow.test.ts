import { expect, test } from 'vitest';
import type { AddonStream } from '#/addons/addonTypes';
import { opensAgain, playingRowTest } from './playingRow';

const row = (filename: string, more: AddonStream = {}): AddonStream => ({
  addonId: 'a',
  name: 'Reel 1080p',
  url: `http://${filename}?new`,
  behaviorHints: { filename },
  ...more,
});
const playing = {
  uri: 'http://one?old',
  infoHash: undefined,
  fileIdx: undefined,
  addonId: 'a',
  releaseTitle: 'Reel 1080p',
  streamHints: { filename: 'one' },
};

test.each<[string, AddonStream[], boolean[]]>([
  ['by its address alone where that is listed', [row('one', { url: playing.uri }), row('one')], [true, false]],
  ['by its words under a new address', [row('one'), row('two'), row('one', { addonId: 'b' })], [true, false, false]],
  ['not by words that two rows share', [row('one'), row('one', { url: 'http://x' })], [false, false]],
])('what plays is known %s', (_case, rows, expected) => {
  expect(rows.map(playingRowTest(rows, playing))).toEqual(expected);
});

const torrent = row('one', { url: undefined, infoHash: 'a'.repeat(40) });

test.each<[string, AddonStream, boolean, boolean, string?]>([
  ['plays', row('one', { url: playing.uri }), true, false],
  ['has a fresh link', row('one'), false, true],
  ['is a torrent that plays', torrent, false, false],
  ['is a torrent that stands still', torrent, true, true],
  ['plays from the disk', row('one'), false, false, 'file:///one'],
  ['has failed on the disk', row('one'), true, true, 'file:///one'],
])('whether a press opens a row that %s', (_case, listed, standsStill, opens, uri = playing.uri) => {
  expect(opensAgain(listed, { uri }, standsStill)).toBe(opens);
});
