import { describe, expect, test } from 'vitest';
import type { AddonStream } from '#/addons/addonTypes';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { hostFailure, slowFailure } from '#/platform/video/failures';
import type { FilmFailure } from '../../../device/films/wire';
import {
  CONNECTION_LOST,
  FILM_S,
  FILM_URL,
  FOURTH_PICK_OF_APP,
  NO_DECODER,
  PARTY_PICK,
  scriptedPlayback,
  sessionOf,
  statusFailure,
} from '../../../tests/support/scriptedPlayback';
import type { ReopenedTorrent } from '../engineTypes';

const FRESH = 'https://host.test/film.mkv?ticket=2';
const freshStreams = async () => [{ addonId: 'addon', url: FRESH }];
const onlyFresh = ({ uri }: { uri: string }) => (uri === FRESH ? 'plays' : statusFailure(403));

/** Plays ten seconds of a film that resumes at ten minutes. */
async function running(input: Parameters<typeof scriptedPlayback>[0] = {}) {
  const playback = scriptedPlayback({ resumeTime: 600, ...input });
  await playback.pass(10.25);
  return playback;
}

describe('a file that the first engine cannot play', () => {
  test('plays in the second at the same position, with one report', async () => {
    const { world, pass, state } = await running();
    world.host = ({ engine }) => (engine === 'exo' ? NO_DECODER : 'plays');
    await pass(0.25);
    expect(state()).toMatchObject({ activeEngine: 'mpv', switchCoverHeld: true, error: null });
    await pass(5);
    expect(state()).toMatchObject({ switchCoverHeld: false, buffering: false, error: null });
    expect([world.opened.at(-1), world.seeks, world.starts]).toMatchObject([{ from: 610 }, [], ['exoplayer']]);
    expect(world.reports).toMatchObject([{ errorType: 'recovered', message: 'codec', codec: 'ac3', engine: 'mpv' }]);
    expect(world.reports[0]?.context).toMatch(/ failover=exo_mpv from=codec$/);
  });

  test('shows an error when the second cannot play it either', async () => {
    const { world, pass, state } = scriptedPlayback({ sourceInfo: FOURTH_PICK_OF_APP }, ({ engine }) =>
      engine === 'exo' ? NO_DECODER : { errorCode: 'ODD', errorString: 'odd' },
    );
    world.diagnosis = 'http';
    await pass(2);
    expect(state().error).toBeNull();
    await pass(1);
    expect(state().error).toMatchObject({
      next: 'shownNoneLeft',
      message: 'This source could not be opened. No other source could play it, pick one from the list.',
      reportable: true,
    });
    expect(world.screenHolds).toBe(0);
    expect(world.reports).toMatchObject([
      { errorType: 'codec', errorCode: 'mpv_failover_failed', engine: 'exoplayer' },
      { errorType: 'link_failed', errorCode: 'ODD: odd', engine: 'mpv' },
    ]);
  });

  test('is offered to the other engine when the viewer has pinned one', async () => {
    const { world, pass, state, playWithEngine } = scriptedPlayback({ session: sessionOf({}, 'exo') }, ({ engine }) =>
      engine === 'exo' ? NO_DECODER : 'plays',
    );
    await pass(3);
    expect(state().error).toMatchObject({ code: 'codec', otherEngine: 'mpv', reportable: false });
    expect(world.reports[0]?.context).toContain('fallback=not_allowed noswitch=engine_pref');
    playWithEngine('mpv');
    await pass(1);
    expect(state()).toMatchObject({ error: null, loaded: true, activeEngine: 'mpv' });
  });

  test.each([
    ['auto', { activeEngine: 'exo', error: { code: 'codec' } }, ['exo', 'mpv', 'exo']],
    ['mpv', { activeEngine: 'mpv', error: { otherEngine: 'exo', reportable: true } }, ['mpv']],
  ] as const)(
    'does not switch engines endlessly if the second one is missing, set to %s',
    async (mode, shown, engines) => {
      const { world, pass, state } = scriptedPlayback({ session: sessionOf({}, mode) }, ({ engine }) =>
        engine === 'exo' ? NO_DECODER : { errorCode: 'MPV_UNAVAILABLE', errorString: 'no ffmpeg' },
      );
      await pass(60);
      expect(state()).toMatchObject(shown);
      expect(world.opened.map(({ engine }) => engine)).toEqual(engines);
    },
  );
});

const hostFailed = (result: Partial<FilmFailure>) =>
  hostFailure('exo', { bytes: 0, rate: 0, failure: { ...result, isFilm: true, loadMs: 5 } })!;

test.each([
  [hostFailed({ status: 501, body: 'Made with ffmpeg, which was not found.' }), 'needs ffmpeg'],
  [hostFailed({ cause: 'space' }), 'Not enough storage space.'],
  [slowFailure(), 'This computer is too slow for this source.'],
])('faults of this device are shown, without trying other sources: %j', async (failure, text) => {
  const { world, pass, state } = scriptedPlayback({}, () => failure);
  await pass(60);
  expect(state().error).toMatchObject({ next: 'shown', message: expect.stringContaining(text) });
  expect([world.opened.length, world.streamQueries, world.reports]).toEqual([1, 0, []]);
});

test.each([
  ['file cannot be decoded', NO_DECODER, 'host_failing', 'This device cannot play this source. Try another source.'],
  ['host is silent', CONNECTION_LOST, 'http', 'This source did not respond. Try another source.'],
  ['host refuses', statusFailure(500), 'host_failing', 'Several sources could not be played. Try again later.'],
  [
    'host sends a long film only as a whole',
    { errorCode: 'WHOLE_FILE_ONLY', errorString: '' },
    'http',
    'This source has to load completely before it can play, which takes too long. Download it, or try another source.',
  ],
] as const)('when the %s, the error text becomes more precise after the diagnosis', async (_, failure, found, text) => {
  const { world, pass, state } = scriptedPlayback({ session: sessionOf({}, 'exo') }, () => failure);
  world.diagnosis = found;
  await pass(3);
  expect(state().error).toMatchObject({ message: text, reportable: false });
});

describe('a link that is dead before the start', () => {
  test('is refreshed if it was cached, and the fresh link replaces it in the cache', async () => {
    const { world, pass, state } = scriptedPlayback({ resumeTime: 600, cachedLinkUrl: FILM_URL }, onlyFresh);
    world.streams = freshStreams;
    await pass(5);
    expect([state().error, world.opened.at(-1), world.links]).toMatchObject([null, { uri: FRESH, from: 600 }, [FRESH]]);
    expect(world.saves.at(-1)?.streamUrl).toBe(FRESH);
    expect(world.reports).toMatchObject([{ errorType: 'recovered', stage: 'load', message: 'http' }]);
    expect(world.reports[0]?.context).toContain('recover=link_refresh');
  });

  test.each([
    ['remembered, and the add-on fails', FILM_URL, 1, 'refresh=failed cached=1 status=404'],
    ['just picked', undefined, 0, 'refresh=none status=404'],
  ])('leads back to the sources when it was %s', async (_, cachedLinkUrl, queries, tokens) => {
    const { world, pass, state } = scriptedPlayback({ cachedLinkUrl }, () => statusFailure(404));
    world.streams = () => Promise.reject(new Error('no answer'));
    await pass(3);
    expect(state().error).toMatchObject({ next: 'markedInList', reportedType: 'source_gone' });
    expect([world.streamQueries, world.opened.length]).toEqual([queries, 1]);
    expect(world.reports[0]?.context).toContain(tokens);
  });

  test('is detected by the web page sent instead of the film, and the second engine is not tried', async () => {
    const page = { errorCode: 'ERROR_CODE_PARSING_CONTAINER_UNSUPPORTED', errorString: '', contentType: 'text/html' };
    const { world, pass, state } = scriptedPlayback({ sourceInfo: PARTY_PICK }, () => ({
      ...page,
      bodySnippet: '<p>Sign in, key=abc',
    }));
    world.diagnosis = 'network';
    await pass(3);
    expect(state()).toMatchObject({
      activeEngine: 'exo',
      error: { code: 'http', message: expect.stringContaining('did not respond') },
    });
    expect(world.reports[0]?.stack).toMatch(/^body: Sign in, key=(?!abc)/);
  });

  test('does not affect the source that the viewer has picked meanwhile', async () => {
    const { world, pass, state, setInput } = scriptedPlayback({ cachedLinkUrl: FILM_URL }, ({ uri }) =>
      uri === FILM_URL ? statusFailure(404) : 'plays',
    );
    let respond = (_streams: AddonStream[]) => {};
    world.streams = () => new Promise((resolve) => (respond = resolve));
    await pass(1);
    setInput({ session: sessionOf({ uri: 'https://other.test/film.mp4' }) });
    await pass(1);
    respond([]);
    await pass(5);
    expect([state().error, world.opened.length]).toEqual([null, 2]);
  });

  test('is given up after 30 s without data, not counting time offline', async () => {
    const { world, pass, state, setNetwork, close } = scriptedPlayback({}, () => 'silent');
    await pass(9);
    setNetwork(false);
    await pass(32);
    setNetwork(true);
    await pass(33);
    expect(state().error).toBeNull();
    await pass(1);
    expect(state().error).toMatchObject({ code: 'source_unreachable', next: 'shown' });
    close();
    expect(world.reports).toEqual([]);
  });
});

describe('a film that stops', () => {
  test('shows buffering, is reopened at growing intervals, and resumes at the same position', async () => {
    const { world, pass, state } = await running();
    world.host = () => 'silent';
    await pass(2);
    expect(state().buffering).toBe(true);
    await pass(190);
    world.host = () => 'plays';
    await pass(3);
    expect(world.opened.slice(1).map(({ at, from }) => [at, from])).toEqual([30, 70, 130, 190].map((at) => [at, 610]));
    expect(state()).toMatchObject({ buffering: false, error: null });
    expect(world.reports).toMatchObject([{ errorType: 'recovered', stage: 'playback', message: 'stall' }]);
  });

  test('has not recovered when a reopened view has only seeked to its position', async () => {
    const { world, pass, state, emit } = await running();
    world.host = () => 'silent';
    await pass(21);
    expect(world.opened.length).toBe(2);
    for (const currentTime of [0, 610]) {
      emit('onProgress', { currentTime, playableDuration: currentTime, hasRenderedFrame: false });
      await pass(1);
    }
    expect([world.reports, state().reconnecting]).toEqual([[], true]);
  });

  test('counts as receiving while its host sends too little data, until it is reopened', async () => {
    const { world, pass, state, emit } = await running();
    world.host = () => 'silent';
    await pass(21);
    emit('onBandwidthUpdate', { bitrate: 90_000 });
    expect(state()).toMatchObject({ reconnecting: true, receiving: true });
    await pass(61);
    expect([world.opened.length, state().receiving]).toEqual([3, false]);
  });

  test('by a lost connection is reopened at once, then every few seconds, and on request', async () => {
    const { world, pass, state, send } = await running();
    world.host = () => CONNECTION_LOST;
    await pass(25);
    expect(state()).toMatchObject({ buffering: true, reconnecting: true, error: null });
    expect(world.opened.slice(1).map(({ at }) => at - 10)).toEqual([0, 3, 7, 13, 21]);
    world.host = () => 'plays';
    send({ type: 'reconnect' });
    await pass(3);
    expect(state()).toMatchObject({ buffering: false, reconnecting: false });
    expect(state().time).toBeGreaterThan(611);
    expect(world.reports).toMatchObject([{ errorType: 'recovered', message: 'network' }]);
  });

  test('by a lost connection keeps waiting after a seek, and resumes there', async () => {
    const { world, pass, state, send } = await running();
    world.host = () => CONNECTION_LOST;
    await pass(4);
    send({ type: 'seek', time: 1000 });
    await pass(2);
    expect(state()).toMatchObject({ buffering: true, reconnecting: true });
    world.host = () => 'plays';
    await pass(8);
    expect(world.opened.at(-1)).toMatchObject({ at: 17, from: 1000 });
    expect(state()).toMatchObject({ buffering: false, reconnecting: false });
  });

  test('by an expired link gets a fresh one, and fails when that expires without a replacement', async () => {
    const { world, pass, state } = await running();
    world.host = onlyFresh;
    world.streams = freshStreams;
    await pass(5);
    expect([world.opened.at(-1), state().error]).toMatchObject([{ uri: FRESH, from: 610 }, null]);
    world.host = () => statusFailure(403);
    await pass(3);
    expect([world.streamQueries, state().error]).toMatchObject([2, { code: 'http', next: 'shown' }]);
    expect(world.reports.at(-1)?.context).toContain('recover=link_refresh refresh=failed');
  });

  test('by an expired link without a replacement is reopened, but not again right after that', async () => {
    const { world, pass, state } = await running();
    const expire = async () => {
      const { length } = world.opened;
      world.host = () => (world.opened.length > length ? 'plays' : statusFailure(403));
      await pass(5);
      return [world.opened.length - length, state().error?.code];
    };
    expect(await expire()).toEqual([1, undefined]);
    await pass(60);
    expect([await expire(), await expire()]).toEqual([
      [1, undefined],
      [0, 'http'],
    ]);
  });

  test('by a web page sent instead resumes with a fresh link, or when the page is gone', async () => {
    const { world, pass, state } = await running();
    const page = { errorCode: 'ERROR_CODE_PARSING_CONTAINER_UNSUPPORTED', errorString: '', contentType: 'text/html' };
    world.host = () => page;
    await pass(60);
    expect(state()).toMatchObject({ reconnecting: true, error: null });
    world.host = () => 'plays';
    await pass(13);
    expect(state()).toMatchObject({ reconnecting: false, error: null });
    world.host = ({ uri }) => (uri === FRESH ? 'plays' : page);
    world.streams = freshStreams;
    await pass(5);
    expect([world.opened.at(-1)?.uri, state()]).toMatchObject([FRESH, { reconnecting: false, error: null }]);
  });

  test.each([
    ['refused', statusFailure(404)],
    ['unreachable', CONNECTION_LOST],
  ])(
    'because its channel is %s resumes when the add-on returns another URL, or the old one works again',
    async (_, failure) => {
      const { world, pass, state } = scriptedPlayback({ torrentTitle: 'Live\nNews' });
      const moved = { addonId: 'addon', name: 'Live', title: 'News', url: 'https://host.test/ticket-2/news' };
      world.duration = undefined;
      world.streams = async () => [{ ...moved, title: 'Sport', url: 'https://host.test/ticket-2/sport' }];
      await pass(10);
      world.host = () => failure;
      await pass(60);
      expect(state()).toMatchObject({ isLive: true, reconnecting: true, error: null });
      expect(new Set(world.opened.map(({ uri }) => uri))).toEqual(new Set([FILM_URL]));
      world.streams = async () => [moved];
      world.host = ({ uri }) => (uri === moved.url ? 'plays' : failure);
      await pass(15);
      expect([world.opened.at(-1), state()]).toMatchObject([{ uri: moved.url }, { reconnecting: false, error: null }]);
      world.host = () => failure;
      await pass(30);
      world.host = () => 'plays';
      await pass(15);
      expect([world.opened.at(-1), state()]).toMatchObject([{ uri: moved.url }, { reconnecting: false, error: null }]);
    },
  );

  test('because its channel is slow keeps its URL when it resumes before the add-on responds', async () => {
    const { world, pass, state } = scriptedPlayback({ torrentTitle: 'News' });
    world.duration = undefined;
    await pass(10);
    world.host = () => 'silent';
    let respond = (_streams: AddonStream[]) => {};
    world.streams = () => new Promise((resolve) => (respond = resolve));
    await pass(65);
    expect(world.streamQueries).toBe(1);
    world.host = () => 'plays';
    await pass(3);
    const opened = world.opened.length;
    respond([{ addonId: 'addon', title: 'News', url: 'https://host.test/other' }]);
    await pass(3);
    expect([world.opened.length, state().reconnecting]).toEqual([opened, false]);
  });

  test.each([
    ['while it plays', 10],
    ['just before the device notices, before its start', 0],
  ])('offline %s waits for the network without an error', async (_, playedSeconds) => {
    const { world, pass, state, setNetwork } = scriptedPlayback({ resumeTime: 600 });
    await pass(playedSeconds);
    world.host = () => CONNECTION_LOST;
    await pass(0.25);
    setNetwork(false);
    await pass(300);
    expect(state()).toMatchObject({ offline: true, buffering: true, error: null });
    world.host = () => 'plays';
    setNetwork(true);
    await pass(2);
    expect(state()).toMatchObject({ buffering: false, error: null });
    expect(Math.round(state().time)).toBe(playedSeconds + 602);
  });

  test.each([
    ['a source', FILM_URL, 0],
    ['a source that has begun', FILM_URL, 10],
    ['a download', 'file:///downloads/film.mkv', 0],
  ])('because the companion has ended keeps %s, and resumes later', async (_, uri, playedSeconds) => {
    const sourceInfo = { ...FOURTH_PICK_OF_APP, failedBefore: 0 };
    const { world, pass, state, setCompanion } = scriptedPlayback({ session: sessionOf({ uri }), sourceInfo });
    await pass(playedSeconds);
    setCompanion(false);
    world.host = () => CONNECTION_LOST;
    await pass(100);
    expect(state()).toMatchObject({ offline: true, awaitsConnection: true, buffering: true, error: null });
    world.host = () => 'plays';
    setCompanion(true);
    await pass(3);
    expect([state(), world.reports]).toMatchObject([{ offline: false, buffering: false, error: null }, []]);
    expect(state().time).toBeGreaterThan(playedSeconds);
  });

  test('because the torrent engine has restarted resumes once it has peers again', async () => {
    const REOPENED = 'http://127.0.0.1:4101/torrent/2/film.mkv';
    let respond = (_torrent: ReopenedTorrent) => {};
    const reopenTorrent = () => new Promise<ReopenedTorrent>((resolve) => (respond = resolve));
    const { world, pass, send, state } = await running({ reopenTorrent });
    world.host = ({ uri }) => (uri === REOPENED ? 'plays' : statusFailure(404));
    await pass(30);
    send({ type: 'reconnect' });
    await pass(30);
    respond({ kind: 'play', url: REOPENED });
    await pass(5);
    expect([state().error, world.opened.map(({ uri }) => uri)]).toEqual([null, [FILM_URL, REOPENED]]);
    expect(state().time).toBeGreaterThan(611);
  });

  test('and is a torrent is reopened in the torrent engine on request', async () => {
    const REOPENED = 'http://127.0.0.1:4101/torrent/2/film.mkv';
    const session = sessionOf({ infoHash: 'ab' });
    const reopenTorrent = async () => ({ kind: 'play', url: REOPENED });
    const { world, pass, send, state } = await running({ session, reopenTorrent });
    world.host = ({ uri }) => (uri === REOPENED ? 'plays' : 'silent');
    await pass(25);
    expect(state().reconnecting).toBe(true);
    send({ type: 'reconnect' });
    await pass(3);
    expect([world.opened.at(-1), world.streamQueries]).toMatchObject([{ uri: REOPENED, from: 610 }, 0]);
    expect(state()).toMatchObject({ reconnecting: false, error: null });
  });

  test('because its media server has signed the user out says so, without further requests', async () => {
    const { world, pass, state } = await running({ mediaServer: {} as ServerPlayRef });
    world.isSignedOut = true;
    world.host = () => statusFailure(401);
    await pass(60);
    expect(state().error).toMatchObject({ next: 'shown', message: expect.stringContaining('Sign in again') });
    expect([world.opened.length, world.reports]).toEqual([1, []]);
  });

  test('because the disk is full says so, and reports no source', async () => {
    const { world, pass, state } = await running({ reopenTorrent: async () => ({ kind: 'no-space' }) });
    world.host = () => statusFailure(404);
    await pass(60);
    expect(state().error).toMatchObject({ next: 'shown', message: 'Not enough storage space.', reportable: false });
    expect([world.opened.length, world.reports]).toEqual([1, []]);
  });

  test('by a pause is left alone, offline too', async () => {
    const { world, pass, send, store, setNetwork } = await running();
    send({ type: 'pause' });
    const spinners: boolean[] = [];
    store.subscribe(({ buffering }) => spinners.push(buffering));
    setNetwork(false);
    await pass(100);
    setNetwork(true, false);
    await pass(100);
    expect([world.opened.length, spinners.includes(true)]).toEqual([1, false]);
  });

  test('is reopened even while paused in a party, which waits for it', async () => {
    const { world, send, pass, state } = await running({ sourceInfo: PARTY_PICK });
    world.host = () => CONNECTION_LOST;
    await pass(1);
    send({ type: 'pause' });
    await pass(15);
    world.host = () => 'plays';
    await pass(11);
    expect(state()).toMatchObject({ paused: true, buffering: false, error: null });
  });

  test('in a download does not wait for a network', async () => {
    const missing = { errorCode: 'ERROR_CODE_IO_FILE_NOT_FOUND', errorString: 'no such address' };
    const { pass, state, setNetwork } = scriptedPlayback(
      { session: sessionOf({ uri: 'file:///a.mkv' }) },
      () => missing,
    );
    setNetwork(false);
    expect(state()).toMatchObject({ offline: true, awaitsConnection: false });
    await pass(3);
    expect(state().error).not.toBeNull();
  });

  test('in a download whose file is gone says so', async () => {
    const session = sessionOf({ uri: 'file:///downloads/film.mkv', addonId: undefined });
    const { world, pass, state } = await running({ session });
    const failure = { cause: 'address', isFilm: true, loadMs: 1 } as const;
    world.host = ({ engine }) => hostFailure(engine, { bytes: 0, rate: 0, failure })!;
    await pass(5);
    expect(state()).toMatchObject({ reconnecting: false, error: { message: 'File missing' } });
  });

  test('by a link that expires after the device was offline is reported as expired', async () => {
    const { world, pass, state, setNetwork } = await running();
    world.host = () => CONNECTION_LOST;
    setNetwork(false);
    await pass(5);
    world.host = () => 'plays';
    setNetwork(true);
    await pass(5);
    world.host = () => statusFailure(403);
    await pass(3);
    expect(state().error).toMatchObject({ code: 'http' });
  });

  test('in its last ten seconds has ended, and can still seek back', async () => {
    const { world, pass, state, send } = await running({ resumeTime: FILM_S - 19 });
    world.host = () => CONNECTION_LOST;
    await pass(120);
    expect([state(), world.opened.length]).toMatchObject([{ error: null, ended: true, time: FILM_S }, 1]);
    world.host = () => 'plays';
    send({ type: 'seek', time: 100 });
    await pass(1.25);
    expect(state().time).toBe(101);
  });
});

test('how a film was left is reported: unplayed, frozen, or after many waits', async () => {
  const unplayed = scriptedPlayback({}, () => 'silent');
  await unplayed.pass(7);
  unplayed.close();
  expect(unplayed.world.reports).toMatchObject([{ errorType: 'left_unplayed', stage: 'startup' }]);
  expect(unplayed.world.reports[0]?.context).toMatch(/^waited_s=7 src=http engine=exoplayer .* phase=startup/);

  const { world, pass, close } = await running();
  for (const host of ['silent', 'plays', 'silent', 'plays', 'silent', 'plays', 'silent'] as const) {
    world.host = () => host;
    await pass(2);
  }
  await pass(9);
  close();
  expect(world.reports.map(({ message }) => message)).toEqual([
    'Left while the playback was frozen',
    'Playback rebuffered 4 times',
  ]);
  expect(JSON.stringify(world.reports)).not.toContain('host.test');
});
