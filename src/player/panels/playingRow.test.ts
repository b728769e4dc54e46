import { expect, test } from 'vitest';
import type { AddonStream } from '#/addons/addonTypes';
import { playingRowMatcher } from './playingRow';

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
  ['by its URL alone, if that is listed', [row('one', { url: playing.uri }), row('one')], [true, false]],
  ['by its text, if its URL is new', [row('one'), row('two'), row('one', { addonId: 'b' })], [true, false, false]],
  ['not by a text that two rows share', [row('one'), row('one', { url: 'http://x' })], [false, false]],
])('the playing source is recognized %s', (_case, rows, expected) => {
  expect(rows.map(playingRowMatcher(rows, playing))).toEqual(expected);
});
