import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { systemClock } from '#/core/clock';
import type { MediaServerEntry, ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { createListeners } from '#/platform/subscription';
import { createFakeBackend } from '../../../tests/support/fakeBackend';
import { MediaServerClient } from '../client/mediaServerClient';
import { startPlayReporting } from './playReporting';
import { createServerPlays } from './serverPlay';
import { streamOptionsOfItem, withBudget } from './serverSources';
import { createTitleMatching, matchOnServer } from './titleMatching';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

function serverWith(handlers: Parameters<typeof createFakeBackend>[0]) {
  const { http, requests } = createFakeBackend(handlers);
  const identity = { device: '', deviceId: 'd', version: '', token: 't' };
  return {
    requests,
    client: new MediaServerClient({ flavor: 'jellyfin', base: 'http://s', identity, userId: 'u', http }),
  };
}

function startPlay() {
  const state = { paused: false, finished: false, hidden: false, isServerDown: false };
  const respond = () => ({ status: state.isServerDown ? 503 : 204 });
  const reports = ['', '/Progress', '/Stopped'].map((name) => [`POST /Sessions/Playing${name}`, respond]);
  const { client, requests } = serverWith(Object.fromEntries(reports));
  const clock = { ...systemClock, now: () => Date.now() };
  const plays = createServerPlays(async () => client, clock);
  const ref = { entryId: 'e', itemId: 'Mark', playSessionId: 'p', method: 'transcode' } as ServerPlayRef;
  const [sight, pageEnd] = [createListeners('test'), createListeners('test')];
  const reporting = startPlayReporting(
    ref,
    { position: () => 5, paused: () => state.paused, finished: () => state.finished },
    { plays, clock, isHidden: () => state.hidden, onAppStateChange: sight.add, onPageUnload: pageEnd.add },
  );
  /** Returns the requests that the server receives within `ms`. */
  async function after(ms: number, change: Partial<typeof state> = {}): Promise<string> {
    Object.assign(state, change);
    if ('hidden' in change) sight.emit();
    await pass(ms);
    return requests
      .splice(0)
      .map(({ path, body }) => path.split('/').at(-1) + (Object(body).Failed ? '(keeps position)' : ''))
      .join(' ');
  }
  return { ...reporting, plays, after, endPage: pageEnd.emit };
}

test('a play is reported every ten seconds, after a pause and a seek, and marked as watched once', async () => {
  const { after, noteSeek, end } = startPlay();
  expect(await after(9000)).toBe('Playing');
  expect(await after(1000)).toBe('Progress');
  expect(await after(3000, { paused: true })).toBe('Progress');
  noteSeek();
  expect(await after(3000, { finished: true })).toBe('Mark Progress');
  end();
  expect(await after(30_000)).toBe('Stopped Mark ActiveEncodings');
});

test('a play in a hidden app counts as stopped only while it is paused, or when the page closes', async () => {
  const { after, endPage, end } = startPlay();
  expect(await after(10_000, { hidden: true })).toBe('Playing Progress');
  expect(await after(30_000, { paused: true })).toBe('Stopped');
  expect(await after(30_000, { hidden: false })).toBe('');
  expect(await after(1000, { paused: false })).toBe('Playing Progress');
  endPage();
  end();
  expect(await after(30_000)).toBe('Stopped');
});

test('a pause is reported once, since the viewer may watch on elsewhere', async () => {
  const { after, noteSeek, end } = startPlay();
  await after(1000);
  expect(await after(59_000, { paused: true })).toBe('Progress');
  expect(await after(60_000)).toBe('Stopped(keeps position)');
  noteSeek();
  expect(await after(60_000)).toBe('Playing Progress');
  expect(await after(60_000)).toBe('Stopped(keeps position)');
  end();
  expect(await after(0)).toBe('');
});

test('a pause that the server misses is reported again for a minute, even in a hidden app', async () => {
  const { after, noteSeek } = startPlay();
  await after(1000);
  expect(await after(1000, { isServerDown: true, paused: true })).toBe('Progress');
  expect(await after(20_000, { hidden: true })).toBe('Progress Progress');
  expect(await after(11_000, { isServerDown: false })).toBe('Progress Stopped');

  noteSeek();
  await after(90_000, { isServerDown: true });
  // Meanwhile, the viewer may have watched on elsewhere.
  expect(await after(90_000, { isServerDown: false })).toBe('');
});

test('a film that is left paused in its credits stays watched', async () => {
  const { after } = startPlay();
  await after(1000, { finished: true });
  await after(1000, { paused: true });
  expect(await after(60_000)).toBe('Stopped(keeps position) Mark');
});

test.each([
  ['where the last one was left', 80, '10', 80],
  ["at the film's position, which older servers keep for all of them", 0, '10', 30],
  ["at the main version's position if that was played later", 80, '09', 30],
  ["at the main version's position if the other one doesn't load", 80, 'never', 30],
])('the versions of a film resume %s', async (_, seconds, hour, wanted) => {
  const version = (Id: string, position: number, at: string) => () => ({
    body: {
      Id,
      MediaSources: [{ Id: 'film' }, { Id: '4k' }],
      UserData: { PlaybackPositionTicks: position * 1e7, LastPlayedDate: `2026-01-01T${at}:00:00Z` },
    },
  });
  const { client } = serverWith({
    'GET /Items/film': version('film', 30, '10'),
    'GET /Items/4k': hour === 'never' ? () => new Promise(() => {}) : version('4k', seconds, hour),
  });
  const plays = createServerPlays(async () => client, systemClock);
  const resume = plays.serverResumeFor({ entryId: 'e', itemId: 'film' } as ServerPlayRef, undefined);
  await pass(6000);
  expect(await resume).toBe(wanted);
});

test('a play that was stopped for another one sends no further reports', async () => {
  const { after, plays, end, endPage } = startPlay();
  await plays.stopActiveServerPlay();
  expect(await after(30_000, { finished: true })).toBe('Playing Stopped ActiveEncodings');
  endPage();
  end();
  expect(await after(0)).toBe('');
});

test('a slow task does not delay the result, and its own list follows later', async () => {
  const slow = (ms: number, list: string[]) => new Promise<string[]>((resolve) => setTimeout(resolve, ms, list));
  const received: unknown[] = [];
  const tasks = [slow(9000, ['late']), slow(900, ['a']), Promise.reject(new Error()), slow(9000, []), slow(1, ['b'])];
  void withBudget(tasks, 6000, (late) => received.push(late)).then((list) => received.push(list));
  await pass(6000);
  expect(received).toEqual([['a', 'b']]);
  await pass(3000);
  expect(received).toEqual([['a', 'b'], ['late']]);
});

test('every conversion is requested in the preferred language, and the other versions stay listed', async () => {
  const MediaStreams = [
    { Type: 'Audio', Language: 'eng', Index: 0, IsDefault: true },
    { Type: 'Audio', Language: 'ger', Index: 1 },
    { Type: 'Subtitle', DeliveryMethod: 'External', DeliveryUrl: '/s', IsHearingImpaired: true },
  ];
  const { client } = serverWith({
    'POST /Items/1/PlaybackInfo': ({ body }) => {
      const { AudioStreamIndex: audio, MediaSourceId: asked } = body as Record<string, unknown>;
      const converted = ['4K', 'Cut'].map((Name) => ({
        Id: Name,
        Name,
        SupportsDirectPlay: false,
        TranscodingUrl: `/hls?id=${Name}&audio=${audio}`,
        MediaStreams,
      }));
      const others = [
        { Id: 'b', Name: 'HD', Container: 'MKV,webm' },
        { Id: 'c', SupportsDirectPlay: false },
      ];
      return { body: { MediaSources: asked ? converted.filter(({ Id }) => Id === asked) : [...converted, ...others] } };
    },
  });
  const { options } = await streamOptionsOfItem(client, { id: 'e', name: 'Home' } as MediaServerEntry, '1', 'de');
  expect(options).toMatchObject([
    {
      title: 'Home · 4K',
      url: 'http://s/hls?id=4K&audio=1',
      mediaServer: { method: 'transcode', audioStreamIndex: 1, subtitles: [{ isHearingImpaired: true }] },
    },
    { title: 'Home · Cut', url: 'http://s/hls?id=Cut&audio=1', mediaServer: { audioStreamIndex: 1 } },
    { title: 'Home · HD', url: 'http://s/Videos/1/stream.mkv?static=true&mediaSourceId=b&Container=mkv' },
  ]);
});

test.each([
  ['h264', 'mkv', undefined],
  ['h264', 'ts', true],
  ['mpeg2video', 'mkv', true],
  ['hevc', 'ts', undefined],
])('a conversion of %s in %s may have captions: %s', async (Codec, Container, expected) => {
  const source = { Id: 'a', Container, SupportsDirectPlay: false, TranscodingUrl: '/hls' };
  const MediaSources = [{ ...source, MediaStreams: [{ Type: 'Video', Codec }] }];
  const { client } = serverWith({ 'POST /Items/1/PlaybackInfo': () => ({ body: { MediaSources } }) });
  const { options } = await streamOptionsOfItem(client, { id: 'e', name: 'Home' } as MediaServerEntry, '1');
  expect(options[0]?.mediaServer.mayHaveCaptions).toBe(expected);
});

test("a title isn't missing from a server only because no add-on can be reached", async () => {
  await expect(matchOnServer(serverWith({}).client, 'e', { type: 'movie', imdbId: 'tt1' })).rejects.toThrow();
});

test('an episode is found in whichever library has its season', async () => {
  const series = ['a', 'b'].map((Id) => ({ Id, Type: 'Series', ProviderIds: { Imdb: 'tt1' } }));
  const { client } = serverWith({
    'GET /Items': () => ({ body: { Items: series } }),
    'GET /Shows/a/Episodes': () => ({ body: { Items: [] } }),
    'GET /Shows/b/Episodes': () => ({ body: { Items: [{ Id: 'it', ParentIndexNumber: 2, IndexNumber: 3 }] } }),
  });
  const { matchOnServer } = createTitleMatching(async () => null, Date.now);
  const target = { type: 'series', imdbId: 'tt1', title: 'Show', season: 2, episode: 3 } as const;
  expect(await matchOnServer(client, 'e', target)).toBe('it');
});

test('a match is cached for ten minutes and a miss for one, and without metadata, nothing counts as a miss', async () => {
  let Items: object[] = [];
  const { client, requests } = serverWith({ 'GET /Items': () => ({ body: { Items } }) });
  const getMetadata = vi.fn(async () => null).mockRejectedValueOnce(new Error('offline'));
  const { matchOnServer } = createTitleMatching(getMetadata, () => Date.now());
  const target = { type: 'movie', imdbId: 'tt1', title: 'Film' } as const;
  const results = [];
  for (const ms of [0, 60_000, 1, 60_000, 1, 600_000]) {
    await pass(ms);
    results.push(await matchOnServer(client, 'e', target).catch(() => 'unknown'));
    if (results.length === 3) Items = [{ Id: 'it', Type: 'Movie', ProviderIds: { Imdb: 'tt1' } }];
  }
  expect([results, requests.length]).toEqual([['unknown', 'unknown', null, null, 'it', 'it'], 3]);
});
