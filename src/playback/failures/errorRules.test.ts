import { expect, test } from 'vitest';
import { categorizePlayerError } from './categorizeFailure';
import { scrubErrorToken, unknownErrorToken } from './errorTokens';
import { pickFreshLink, pickStartRefreshLink } from './linkRefresh';
import { failureOutcome } from './playerErrors';

test.each([
  [{ causeMessage: 'Response code: 404', errorCode: 'ERROR_CODE_DECODING_FAILED' }, 'http', 'source_gone'],
  [{ errorString: 'response code 503' }, 'http', 'http'],
  [{ errorCode: 'ERROR_CODE_IO_UNSPECIFIED', cause: 'java.net.SocketTimeoutException' }, 'network', 'network'],
  [{ errorCode: 'ERROR_CODE_IO_UNSPECIFIED', cause: 'java.lang.IllegalStateException' }, 'unknown', 'unknown'],
  [{ errorCode: 'ERROR_CODE_IO_NETWORK_CONNECTION_TIMEOUT' }, 'timeout', 'timeout'],
  [{ errorCode: 'ERROR_CODE_DRM_UNSPECIFIED' }, 'codec', 'drm'],
  [{ errorCode: 'ERROR_CODE_PARSING_CONTAINER_UNSUPPORTED' }, 'format', 'container'],
  [{ errorString: 'widevine' }, 'unknown', 'drm'],
  [{ errorString: 'failed to resolve hostname' }, 'network', 'network'],
  [{ errorString: 'playback is stuck' }, 'unknown', 'stall'],
])('%j is %s, reported as %s', (fields, category, telemetryType) => {
  expect(categorizePlayerError({ errorCode: '', errorString: '', ...fields })).toMatchObject({
    category,
    telemetryType,
  });
});

test.each([
  ['video/hevc dvhe.07', 'dolby-vision'],
  ['audio/eac3', 'eac3'],
  ['audio/ac3', 'ac3'],
  ['audio/pcm', undefined],
])('no decoder for %s names %s', (errorString, codec) => {
  expect(categorizePlayerError({ errorCode: 'ERROR_CODE_DECODER_INIT_FAILED', errorString }).codec).toBe(codec);
});

test.each([
  ['password=hunter2 /home/ann/film', 'password=<redacted> <path>'],
  ['Authorization: Basic YW5uOnB3 refused', 'Authorization=<redacted> refused'],
  ['at https://host.test/a?key=1 or cdn.example.org by lib.so', 'at <url> or <host> by lib.so'],
  ['10.0.0.7:8096 [fe80::1]:80 at 12:30:00 ann@example.org', '<ip> <ip> at 12:30:00 <email>'],
  ['C:\\Films\\a ticket A1b2C3d4E5f6G7h8I9j0K', '<path> ticket <id>'],
])('%j is reported as %j', (text, token) => expect(scrubErrorToken(text)).toBe(token));

test("an unknown error's token is its code and as many of its words as fit", () => {
  const errorString = 'word '.repeat(1000);
  expect(unknownErrorToken({ errorCode: 'ODD', errorString })).toBe(`ODD: ${'word '.repeat(15).trim()}`);
  expect(unknownErrorToken({ errorCode: 'X'.repeat(41), errorString: 'odd' })).toBe('odd');
});

test.each([
  [{}, {}, 'nextSource'],
  [{}, { deadAtStart: false, deadLink: false, bothEnginesFailed: true }, 'nextSource'],
  [{}, { deadAtStart: false, deadLink: false }, 'shown'],
  [{ failedBefore: 3 }, {}, 'shownNoneLeft'],
  [{ autoSwitch: false }, {}, 'markedInList'],
  [{ appPick: false }, {}, 'markedInList'],
  [{ appPick: false }, { deadLink: false }, 'shown'],
  [{ canFindAgain: true, isLocal: true }, {}, 'findAgain'],
  [{ isLocal: true }, {}, 'shown'],
  [{ fromMediaServer: true }, {}, 'shown'],
  [{ inParty: true }, {}, 'shown'],
])("the third dead link in a row of the app's picks, but with %j and %j: %s", (source, failure, next) => {
  const where = { isLocal: false, fromMediaServer: false, inParty: false, canFindAgain: false };
  const dead = { bothEnginesFailed: false, deadAtStart: true, deadLink: true };
  const picked = { autoSwitch: true, appPick: true, failedBefore: 2 };
  expect(failureOutcome({ ...picked, ...where, ...source }, { ...dead, ...failure })).toBe(next);
});

test.each([
  [{ addonId: 'a', infoHash: 'ABC', fileIdx: 1 }, 'torrent'],
  [{ addonId: 'a', infoHash: 'abc', filename: 'film.mkv' }, undefined],
  [{ addonId: 'a', filename: 'film.mkv' }, 'name'],
  [{ addonId: 'a' }, 'path'],
  [{ addonId: 'a', releaseTitle: 'name', isLive: true }, undefined],
  [{ addonId: 'c' }, undefined],
  [{ addonId: 'd', releaseTitle: 'title\nFilm.1080p\n👤 7', infoHash: 'token' }, 'title'],
  [{ addonId: 'd', releaseTitle: 'title\nFilm.720p' }, undefined],
  [{ addonId: 'd', releaseTitle: 'title\nFilm.1080p', filename: 'other.mkv' }, undefined],
  [{ addonId: 'd', releaseTitle: 'channel\nThe news', isLive: true }, 'channel'],
  [{ addonId: 'e', releaseTitle: 'SD\nFour\nThe news', isLive: true }, 'SD'],
  [{ infoHash: 'abc', fileIdx: 1 }, 'stranger'],
])('the link of %j is replaced by that of the same %s', (info, name) => {
  const playing = { url: 'https://host.test/Film?ticket=1', ...info };
  const streams = [
    { name: 'itself', addonId: 'a', url: playing.url, infoHash: 'abc', fileIdx: 1 },
    { name: 'stranger', addonId: 'b', url: 'https://host.test/Film?ticket=2', infoHash: 'abc', fileIdx: 1 },
    { name: 'other file', addonId: 'a', url: 'https://host.test/film?ticket=3' },
    { name: 'path', addonId: 'a', url: 'https://HOST.test/Film?ticket=4' },
    { name: 'name', addonId: 'a', url: 'https://b.test/1', behaviorHints: { filename: 'film.mkv' } },
    { name: 'torrent', addonId: 'a', url: 'https://b.test/2', infoHash: 'abc', fileIdx: 1 },
    { name: 'title', addonId: 'd', url: 'https://b.test/3', description: 'Film.1080p\n👤 9' },
    { name: 'channel', addonId: 'd', url: 'https://b.test/4', description: 'A film' },
    { name: 'HD', addonId: 'e', url: 'https://b.test/5', title: 'Four\nA film' },
    { name: 'SD', addonId: 'e', url: 'https://b.test/6', title: 'Four\nA film' },
  ];
  expect(pickStartRefreshLink(playing, streams)?.name).toBe(name);
  expect(pickFreshLink(playing, streams)?.name).toBe(name === 'stranger' ? undefined : name);
});
