import { describe, expect, test } from 'vitest';
import type { AddonMeta } from '#/addons/addonTypes';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { PlayerSubtitleTrack } from '#/subtitles/trackTypes';
import {
  CONNECTION_LOST,
  FILM_S,
  NO_DECODER,
  PARTY_PICK,
  scriptedPlayback,
  sessionOf,
} from '../../../tests/support/scriptedPlayback';

const OTHER = 'https://other.test/film.mp4';

describe('saving', () => {
  test('saves every 5 s, pushes every sixth save, and pushes a seek, a pause or leaving at once', async () => {
    const { world, pass, send, goToBackground } = scriptedPlayback({ resumeTime: 600 });
    await pass(31);
    expect(world.saves.map(({ isPushed }) => isPushed)).toEqual([false, false, false, false, false, true, false]);
    expect(world.saves[0]).toMatchObject({ currentTime: 600, duration: FILM_S, subtitleId: 'off' });
    expect([world.opened[0]?.from, world.seeks, world.nowPlaying]).toEqual([600, [], [600]]);

    world.saves.length = 0;
    for (const time of [100, 200, 300]) {
      send({ type: 'seek', time });
      await pass(0.5);
    }
    await pass(0.5);
    send({ type: 'pause' });
    goToBackground();
    expect(world.saves.map(({ reason, isPushed }) => `${reason}${isPushed ? ' sent' : ''}`)).toEqual([
      'seek',
      'seek',
      'seek',
      'seek sent',
      'pause sent',
      'exit sent',
    ]);
  });

  test('keeps saving when the clock is set back by a day', async () => {
    const { world, pass } = scriptedPlayback();
    await pass(10);
    world.clockAheadMs = -86_400_000;
    await pass(10);
    expect(world.saves.at(-1)?.currentTime).toBeGreaterThan(14);
  });

  test('after a long pause, saves nothing at first: another device may have played further', async () => {
    const { world, pass, send, goToBackground, saveProgressFinal } = scriptedPlayback();
    await pass(70);
    send({ type: 'pause' });
    await pass(600);
    world.saves.length = 0;
    goToBackground();
    saveProgressFinal();
    expect(world.saves).toEqual([]);
    send({ type: 'play' });
    await pass(25);
    saveProgressFinal();
    expect(world.saves).toEqual([]);
    await pass(10);
    saveProgressFinal();
    expect(world.saves.at(-1)).toMatchObject({ reason: 'exit', isPushed: true });
  });

  test('the same holds after the computer has slept', async () => {
    const { world, pass, sleep, saveProgressFinal } = scriptedPlayback();
    await pass(70);
    const saved = world.saves.at(-1)!;
    world.saves.length = 0;
    sleep(3600);
    await pass(15);
    world.rowOfOther = { ...saved, currentTime: 1800 };
    await pass(50);
    saveProgressFinal();
    expect(world.saves).toEqual([]);
    await pass(20);
    expect(world.saves.at(-1)?.currentTime).toBeGreaterThan(130);
  });

  test('a short look at a film does not overwrite the later position of another device', async () => {
    const { world, pass, send, saveProgressFinal } = scriptedPlayback();
    await pass(70);
    send({ type: 'pause' });
    world.rowOfOther = { ...world.saves.at(-1)!, currentTime: 1800 };
    world.saves.length = 0;
    await pass(10);
    saveProgressFinal();
    send({ type: 'play' });
    await pass(20);
    saveProgressFinal();
    expect(world.saves).toEqual([]);
    await pass(60);
    expect(world.saves.at(-1)?.currentTime).toBeGreaterThan(130);
  });

  const rowAt = (currentTime: number) => ({
    imdbId: 'tt0000001',
    currentTime,
    duration: FILM_S,
    progress: (currentTime / FILM_S) * 100,
    watchedAt: '2025-12-31',
  });

  test.each([
    ['restarted by mistake', 1800, {}],
    ['played briefly in a party', 1800, { resumeTime: 600, sourceInfo: PARTY_PICK }],
    ['played briefly near its end in a party', 1800, { resumeTime: FILM_S - 50, sourceInfo: PARTY_PICK }],
    ['begun in a party', undefined, { resumeTime: 600, sourceInfo: PARTY_PICK }],
  ])('a film that is %s saves nothing until it has played a minute without a long pause', async (_, saved, input) => {
    const { world, pass, send, setInput, finishAtEnd, saveProgressFinal } = scriptedPlayback(input);
    world.rowOfOther = saved === undefined ? undefined : rowAt(saved);
    for (let look = 1; look <= 2; look++) {
      send({ type: 'play' });
      await pass(50);
      send({ type: 'pause' });
      setInput({ sourceInfo: { ...PARTY_PICK, inParty: false } });
      await pass(40);
      finishAtEnd();
      saveProgressFinal();
      saveProgressFinal(rowAt(FILM_S));
    }
    expect([world.saves, world.library]).toEqual([[], []]);
    send({ type: 'seek', time: 700 });
    send({ type: 'play' });
    await pass(65);
    expect(world.saves[0]?.currentTime).toBeCloseTo(760, -1);
  });

  test.each([
    ['jumps to the newer position', 1800, [1800], 1860],
    ['stays where it is when the backend only rounded the position', 601, [], 630],
    ['does not overwrite one that was finished elsewhere', FILM_S, [], 660],
  ])('a film that is resumed while the library loads %s', async (_, position, seeks, savedFrom) => {
    const resumed = { resumeTime: 600.6, lastTime: rowAt(600.6) };
    const { world, pass, saveProgressFinal } = scriptedPlayback(resumed, undefined, { isLibraryLoading: () => true });
    world.rowOfOther = rowAt(600.6);
    await pass(4);
    world.rowOfOther = rowAt(position);
    await pass(10);
    saveProgressFinal();
    expect([world.seeks, world.saves]).toEqual([seeks, []]);
    await pass(60);
    expect(world.saves[0]?.currentTime).toBeCloseTo(savedFrom, -1);
  });

  test('after a minute of playing with short pauses, a film in a party is saved like any other', async () => {
    const { world, pass, send, finishAtEnd } = scriptedPlayback({ resumeTime: FILM_S - 70, sourceInfo: PARTY_PICK });
    world.rowOfOther = rowAt(1800);
    await pass(9);
    finishAtEnd();
    expect([world.saves, world.library]).toEqual([[], []]);
    send({ type: 'pause' });
    await pass(25);
    send({ type: 'play' });
    await pass(55);
    expect(world.library).toContainEqual(['watched', 'tt0000001']);
  });

  test('a party film is finished when a jump to its last seconds returns everybody to the lobby', async () => {
    const { world, pass, send, finishAtEnd } = scriptedPlayback({ sourceInfo: PARTY_PICK });
    await pass(70);
    send({ type: 'seek', time: FILM_S - 1.4 });
    finishAtEnd();
    expect(world.library).toContainEqual(['watched', 'tt0000001']);
  });

  test('an episode that is left for the next one is saved as finished, with its source', () => {
    const { world, saveProgressFinal } = scriptedPlayback();
    saveProgressFinal(rowAt(FILM_S));
    const saved = { progress: 100, subtitleId: 'off', preferredEngine: 'exo', reason: 'exit', isPushed: true };
    expect(world.saves).toMatchObject([saved]);
  });

  test('saves nothing while a view that opened at the start has not reached the resume position', async () => {
    const { world, pass, emit, saveProgressFinal } = scriptedPlayback({ resumeTime: 600 }, () => 'silent');
    emit('onLoad', { duration: FILM_S, currentTime: 0, naturalSize: { width: 1, height: 1 } });
    emit('onProgress', { currentTime: 2, playableDuration: 9, hasRenderedFrame: true });
    saveProgressFinal();
    expect([world.saves, world.nowPlaying]).toEqual([[], []]);
    await pass(0.3);
    expect([world.seeks, world.saves[0]?.currentTime]).toEqual([[600], 600]);
  });

  test('pushes a seek of the last second after the player has closed, and lets the screen sleep', async () => {
    const { world, pass, send, close } = scriptedPlayback();
    await pass(1);
    expect(world.screenHolds).toBe(1);
    send({ type: 'seek', time: 900 });
    close();
    await pass(60);
    expect([world.saves.at(-1), world.screenHolds]).toMatchObject([{ currentTime: 900, isPushed: true }, 0]);
  });

  test.each([
    [{ catalogRuntime: '90 min' }, 600, FILM_S],
    [{ type: 'series', season: 1, episode: 1 }, 600, 2700],
    [{ type: 'series', season: 1, episode: 1 }, 6000, 6601],
  ])('saves the position in a file of unknown length: %j at %i', async (input, resumeTime, duration) => {
    const { world, pass, emit, saveProgressFinal } = scriptedPlayback({ ...input, resumeTime });
    world.duration = undefined;
    await pass(0.5);
    emit('onLoad', { currentTime: resumeTime, naturalSize: { width: 1, height: 1 }, isLive: false });
    saveProgressFinal();
    expect(world.saves.at(-1)).toMatchObject({ currentTime: resumeTime + 0.25, duration });
  });

  test.each([
    ['a placeholder clip', { catalogRuntime: '90 min' }, 60],
    ["an add-on's notice in place of an episode", { type: 'series', season: 1, episode: 2 }, 30],
    ['a longer one in place of a film that was begun', { resumeTime: 120, lastTime: { duration: 2400 } }, 150],
    ['a live stream', {}, undefined],
    ['a title without an id', { imdbId: undefined }, 60],
    ['a series without its episode', { type: 'series', season: 1 }, 60],
  ])('saves nothing for %s', async (_, input, duration) => {
    const { world, pass, saveProgressFinal } = scriptedPlayback(input);
    world.duration = duration;
    await pass(70);
    saveProgressFinal();
    expect([world.saves, world.nowPlaying, world.library]).toEqual([[], [], []]);
  });

  test("an episode of two minutes is finished at its end, whatever its series' runtime", async () => {
    const { world, pass } = scriptedPlayback({ type: 'series', season: 1, episode: 2, catalogRuntime: '24 min' });
    world.duration = 120;
    await pass(130);
    expect(world.saves.at(-1)).toMatchObject({ progress: 100, duration: 120 });
  });
});

test.each([
  [150, FILM_S, 1800],
  [300, FILM_S, 1800],
  [100, 660, 400],
])(
  'a clip of %i s in place of an episode of %i s starts from its beginning, and keeps the position in the episode',
  async (clip, duration, time) => {
    const { world, pass, send, state } = scriptedPlayback({ type: 'series', season: 1, episode: 1 });
    world.duration = duration;
    await pass(1);
    send({ type: 'seek', time });
    await pass(5);
    world.host = () => CONNECTION_LOST;
    await pass(1);
    world.duration = clip;
    world.host = () => 'plays';
    await pass(clip + 50);
    expect(state()).toMatchObject({ isClip: true, ended: true, duration: clip });
    expect([world.seeks.at(-1), world.library]).toEqual([0, []]);
    expect(world.saves.at(-1)).toMatchObject({ currentTime: time + 5, duration });
  },
);

test('after a clip, the film continues at its own position when the link leads to it again', async () => {
  const { world, pass, state } = scriptedPlayback({ resumeTime: 1800 });
  world.duration = 150;
  await pass(100);
  world.host = () => CONNECTION_LOST;
  await pass(1);
  world.duration = FILM_S;
  world.host = () => 'plays';
  await pass(20);
  expect([state().time, world.saves.at(-1)?.currentTime].map((time = 0) => time > 1800)).toEqual([true, true]);
});

describe('finishing', () => {
  test("a film counts as watched from its credits on, once, and stays so with its catalogue's poster", async () => {
    const poster = 'https://image.tmdb.org/t/p/w500/1.jpg';
    const creditsSegmentsRef = { current: [{ type: 'outro' as const, startTime: 5000, endTime: 5390 }] };
    const { world, pass, send } = scriptedPlayback({ resumeTime: 4995, creditsSegmentsRef, poster });
    await pass(4);
    expect(world.library).toEqual([]);
    await pass(30);
    send({ type: 'seek', time: 100 });
    send({ type: 'pause' });
    const id = 'tt0000001';
    expect(world.library).toEqual([
      ['forget', id],
      ['add', id, poster, { mirror: false }],
      ['watched', id],
    ]);
    expect(world.saves.at(-1)).toMatchObject({ progress: 100, currentTime: FILM_S, poster });
  });

  test('playing the last seconds after a long pause finishes the film', async () => {
    const { world, pass, send, saveProgressFinal } = scriptedPlayback({ resumeTime: FILM_S * 0.95 - 20 });
    await pass(5);
    send({ type: 'pause' });
    await pass(600);
    send({ type: 'play' });
    await pass(5);
    const nextEpisode = { imdbId: 'tt0000001', progress: 100, currentTime: FILM_S, duration: FILM_S, watchedAt: '' };
    saveProgressFinal(nextEpisode);
    expect(world.saves.at(-1)).toMatchObject({ progress: 100, reason: 'exit' });
    await pass(12);
    expect(world.library).toContainEqual(['watched', 'tt0000001']);
  });

  test('playing on from an earlier position after the end saves a position again, and can finish again', async () => {
    const { world, pass, send } = scriptedPlayback({ resumeTime: 5200 });
    const marks = () => world.library.filter(([call]) => call === 'watched').length;
    await pass(30);
    send({ type: 'seek', time: 3000 });
    await pass(30);
    expect([marks(), world.saves.at(-1)?.progress]).toEqual([1, 100]);
    await pass(60);
    expect([marks(), world.saves.at(-1)?.progress]).toEqual([1, expect.closeTo(57, 0)]);
    send({ type: 'seek', time: 5200 });
    await pass(30);
    expect([marks(), world.saves.at(-1)?.progress]).toEqual([2, 100]);
  });

  test('going back from the end in small steps leaves the film finished', async () => {
    const { world, pass, send, state } = scriptedPlayback({ resumeTime: FILM_S - 30 });
    await pass(60);
    expect(state().ended).toBe(true);
    for (let step = 1; step <= 80; step++) send({ type: 'seek', time: FILM_S - 10 * step });
    await pass(10);
    send({ type: 'pause' });
    expect(world.saves.at(-1)).toMatchObject({ progress: 100 });
  });

  test('a seek into the credits finishes the film only when it plays on there', async () => {
    const { world, pass, send, state } = scriptedPlayback({ resumeTime: 3000 });
    await pass(6);
    for (const time of [5200, FILM_S]) {
      send({ type: 'seek', time });
      await pass(2);
      send({ type: 'pause' });
      expect(world.library).toEqual([]);
      expect(world.saves.at(-1)?.currentTime).toBeLessThan(3020);
      send({ type: 'seek', time: 3006 });
      send({ type: 'play' });
      await pass(12);
      expect(world.saves.at(-1)).toMatchObject({ progress: expect.closeTo(56, 0) });
    }
    expect(state().ended).toBe(false);
    send({ type: 'seek', time: 5200 });
    await pass(11);
    expect(world.library).toContainEqual(['watched', 'tt0000001']);
  });

  test.each([
    ['stays at the end', 'plays'],
    ['fails there', CONNECTION_LOST],
  ] as const)('a seek into the last seconds finishes the film when it %s', async (_, host) => {
    const { world, pass, send } = scriptedPlayback({ resumeTime: 3000 });
    await pass(6);
    send({ type: 'seek', time: FILM_S - 5 });
    world.host = () => host;
    await pass(8);
    expect(world.library).toEqual([]);
    await pass(10);
    expect(world.library).toContainEqual(['watched', 'tt0000001']);
    expect(world.saves.at(-1)).toMatchObject({ progress: 100 });
  });

  test.each([
    ['closes the player', FILM_S],
    ['closes the page', FILM_S],
    ['closes the paused player', FILM_S - 0.5],
  ])('the film is finished when the viewer seeks to the end and %s at once', async (way, time) => {
    const { world, pass, send, finishAtEnd, saveProgressFinal, goToBackground } = scriptedPlayback({
      resumeTime: 3000,
    });
    await pass(6);
    if (way === 'closes the paused player') send({ type: 'pause' });
    send({ type: 'seek', time });
    await pass(1);
    if (way === 'closes the page') goToBackground();
    else {
      finishAtEnd();
      saveProgressFinal();
    }
    expect(world.library).toContainEqual(['watched', 'tt0000001']);
    expect(world.saves.at(-1)).toMatchObject({ progress: 100, reason: 'exit' });
  });

  test('skipping the credits right after a seek finishes the film', async () => {
    const { world, pass, send, state } = scriptedPlayback({ resumeTime: 3000 });
    await pass(6);
    send({ type: 'seek', time: 5200 });
    await pass(1);
    send({ type: 'seek', time: FILM_S, settled: true });
    await pass(1);
    expect(state().time).toBeGreaterThanOrEqual(state().endCountsFrom);
    expect(world.library).toContainEqual(['watched', 'tt0000001']);
  });

  test('a position beyond the end of a shorter file restarts it, and stays saved until a minute has played', async () => {
    const { world, pass, state } = scriptedPlayback({ resumeTime: FILM_S + 600 });
    await pass(50);
    expect([world.library, world.seeks, world.saves, state().resuming]).toEqual([[], [0], [], true]);
    await pass(20);
    expect(world.saves.at(-1)?.currentTime).toBeGreaterThan(60);
  });

  test.each([
    ['a short look at the end of such a file leaves the saved position', 6, false],
    ['closing such a file at its end after playing it finishes the film', 150, true],
  ])('%s', async (_, seconds, isFinished) => {
    const { world, pass, send, finishAtEnd, saveProgressFinal, goToBackground } = scriptedPlayback({
      resumeTime: FILM_S + 600,
    });
    await pass(seconds);
    send({ type: 'seek', time: FILM_S });
    await pass(1);
    goToBackground();
    finishAtEnd();
    saveProgressFinal();
    expect(world.saves.some(({ progress }) => progress === 100)).toBe(isFinished);
    expect(world.library.length > 0).toBe(isFinished);
  });

  test('a position near the end of a shorter cut stays saved until the film has played on there', async () => {
    const { world, pass, setInput, saveProgressFinal } = scriptedPlayback({ resumeTime: 5200 });
    world.duration = 6600;
    await pass(6);
    const saved = world.saves.at(-1);
    world.duration = FILM_S;
    setInput({ session: sessionOf({ uri: OTHER }), resumeTime: 5206, sourceSwitchSave: true });
    await pass(8);
    saveProgressFinal();
    expect([world.library, world.saves.at(-1)]).toEqual([[], saved]);
    await pass(4);
    expect(world.library).toContainEqual(['watched', 'tt0000001']);
  });

  test('the same holds for a file whose length is known only once it is fully buffered', async () => {
    const { world, pass, emit, saveProgressFinal } = scriptedPlayback({ resumeTime: 5200 });
    world.duration = undefined;
    await pass(0.5);
    emit('onLoad', { currentTime: 5200, naturalSize: { width: 1, height: 1 }, isLive: false });
    const read = { playableDuration: FILM_S, seekableDuration: FILM_S, hasRenderedFrame: true };
    emit('onProgress', { currentTime: 5200, ...read });
    await pass(8);
    saveProgressFinal();
    expect([world.library, world.saves]).toEqual([[], []]);
    await pass(4);
    expect(world.library).toContainEqual(['watched', 'tt0000001']);
  });

  test('a finished film stays finished after a short look at another source, but not after playing on there', async () => {
    const { world, pass, send, setInput } = scriptedPlayback({ resumeTime: 5200 });
    await pass(30);
    send({ type: 'seek', time: 300 });
    setInput({ session: sessionOf({ uri: OTHER }), resumeTime: 300, sourceSwitchSave: true });
    await pass(30);
    expect(world.saves.at(-1)).toMatchObject({ progress: 100 });
    await pass(60);
    expect(world.saves.at(-1)?.currentTime).toBeLessThan(390);
  });

  test('the credits of a shorter cut do not finish a film that resumes after them', async () => {
    const creditsSegmentsRef = { current: [{ type: 'outro' as const, startTime: 150, endTime: 180 }] };
    const { world, pass } = scriptedPlayback({ resumeTime: 600, creditsSegmentsRef });
    await pass(1);
    expect([world.library, world.saves]).toMatchObject([[], [{ currentTime: 600 }]]);
  });

  const seriesOf = (status: string, lastReleased?: string) =>
    ({
      status,
      videos: [2, 0, 1].map((episode) => ({
        id: `tt0000001:1:${episode}`,
        season: 1,
        episode,
        released: episode === 2 ? lastReleased : undefined,
      })),
    }) as AddonMeta;
  const episodeAtItsEnd = (episode: number, secondsBefore = 0.1) =>
    scriptedPlayback({ type: 'series', season: 1, episode, resumeTime: FILM_S * 0.95 - secondsBefore });

  test.each([
    [1, 'Ended', { nextEp: 2, nextSeas: 1, isSeriesFinale: false }, ['add']],
    [2, 'Continuing', { nextEp: null, isSeriesFinale: true }, ['add']],
    [2, 'Ended', { nextEp: null, isSeriesFinale: true }, ['add', 'watched']],
    [1, 'Canceled', { nextEp: null }, ['add'], '2999-01-01'],
  ])('episode %d of a series that is %s', async (episode, status, row, calls, lastReleased?: string) => {
    const { world, pass } = episodeAtItsEnd(episode);
    let lookUps = 0;
    world.series = async () =>
      ++lookUps === 1 ? Promise.reject(new Error('no answer')) : seriesOf(status, lastReleased);
    await pass(12);
    expect(lookUps).toBe(1);
    await pass(20);
    expect(world.saves.filter((save) => 'isSeriesFinale' in save)).toMatchObject([{ progress: 100, ...row }]);
    expect(world.library.map(([call]) => call)).toEqual(calls);
  });

  test('an episode whose credits are skipped at once is finished, though its series cannot be looked up', async () => {
    const { world, pass, send, saveProgressFinal } = episodeAtItsEnd(1, 12);
    await pass(13);
    send({ type: 'seek', time: FILM_S, settled: true });
    saveProgressFinal();
    expect(world.saves.at(-1)).toMatchObject({ progress: 100 });
  });

  test('a pause in the credits saves nothing more, though the series cannot be looked up', async () => {
    const { world, pass, send } = episodeAtItsEnd(1);
    await pass(12);
    send({ type: 'pause' });
    const { length } = world.saves;
    await pass(60);
    expect(world.saves).toHaveLength(length);
  });

  test("an episode is not marked in another profile's history", async () => {
    const { world, pass } = episodeAtItsEnd(1);
    world.series = async () => {
      world.profileId = 'another';
      return seriesOf('Ended');
    };
    await pass(12);
    expect(world.library).toEqual([]);
  });
});

test('a new source resets the state, but keeps the engine that took over and the position', async () => {
  const { world, pass, state, emit, setInput } = scriptedPlayback({ resumeTime: 600 }, ({ engine }) =>
    engine === 'exo' ? NO_DECODER : 'plays',
  );
  await pass(10);
  emit('onChapters', { chapters: [{ start: 0 }] });
  const { source } = state();
  setInput({ session: sessionOf(), resumeTime: 3 });
  expect(state().source).toBe(source);
  expect(state()).toMatchObject({ loaded: true, fileChapters: [{ title: '', start: 0 }] });

  setInput({ session: sessionOf({ uri: OTHER }), resumeTime: 609, sourceSwitchSave: true });
  expect(state()).toMatchObject({ activeEngine: 'mpv', loaded: false, time: 0, duration: 0, fileChapters: null });
  await pass(0.25);
  expect(world.saves.at(-1)).toMatchObject({ streamUrl: OTHER, currentTime: 609, isPushed: true });
  await pass(1);
  expect([world.seeks, world.starts, world.links.at(-1)]).toEqual([[609], ['mpv', 'mpv'], OTHER]);
});

test('a conversion opens at its position, since the server would start again for a seek there', async () => {
  const { world, pass, setInput } = scriptedPlayback({ resumeTime: 600 });
  await pass(10);
  const mediaServer = { method: 'transcode' } as ServerPlayRef;
  setInput({ session: sessionOf({ uri: OTHER }), resumeTime: 609, sourceSwitchSave: true, mediaServer });
  await pass(2);
  expect([world.opened.at(-1), world.seeks]).toMatchObject([{ uri: OTHER, from: 609 }, []]);
});

test('a film at its end lets the screen sleep, and plays on after a seek back', async () => {
  const { world, pass, send, state } = scriptedPlayback({ resumeTime: FILM_S - 20 });
  await pass(600);
  expect([state(), world.screenHolds]).toMatchObject([{ ended: true, paused: false, time: FILM_S }, 0]);
  const saves = world.saves.length;
  await pass(600);
  expect([world.saves.length, world.opened.length]).toEqual([saves, 1]);
  send({ type: 'seek', time: 100 });
  await pass(1);
  expect([state(), world.screenHolds]).toMatchObject([{ ended: false, time: 101 }, 1]);
});

test('selecting a bitmap subtitle that the first engine cannot render switches to the second one', async () => {
  const { world, pass, state, tracks } = scriptedPlayback({ resumeTime: 600, session: sessionOf({}, 'exo') });
  await pass(10.25);
  const track = { id: '1', supported: false } as PlayerSubtitleTrack;
  tracks.setState({ subtitleTracks: [track], selectedSubtitleId: 'off' });
  expect(state().activeEngine).toBe('exo');
  tracks.setState({ selectedSubtitleId: '1' });
  await pass(1);
  expect([state(), world.opened.at(-1)]).toMatchObject([{ activeEngine: 'mpv', loaded: true }, { from: 610 }]);
});

test('a seek during a change of engine is kept, though the new view missed it', async () => {
  const { world, pass, send, state } = scriptedPlayback({ resumeTime: 600 });
  await pass(10);
  world.host = ({ engine }) => (engine === 'exo' ? NO_DECODER : 'plays');
  await pass(0.25);
  send({ type: 'seek', time: 0 });
  await pass(2);
  expect(state().activeEngine).toBe('mpv');
  expect(state().time).toBeLessThan(3);
});

test('the position is extrapolated at the playback rate, for a second at most, and not in a pause', async () => {
  const { pass, emit, send, getLivePosition } = scriptedPlayback({}, () => 'silent');
  await pass(1);
  emit('onBuffer', { isBuffering: false });
  send({ type: 'setPlaybackRate', rate: 2 });
  send({ type: 'setSyncRate', rate: Number.NaN });
  send({ type: 'seek', time: 100 });
  await pass(0.5);
  expect(getLivePosition()).toBe(101);
  await pass(3);
  expect(getLivePosition()).toBe(102);
  send({ type: 'pause' });
  expect(getLivePosition()).toBe(100);
});

test('a stream without a duration is live, falls behind in a pause, and can jump to the live edge', async () => {
  const { world, pass, emit, send, state } = scriptedPlayback();
  world.duration = undefined;
  await pass(2);
  expect(state().isLive).toBe(false);
  await pass(2);
  send({ type: 'pause' });
  await pass(12);
  expect([state().isLive, state().liveBehindSec, world.screenHolds]).toEqual([true, 12, 0]);
  send({ type: 'goLive' });
  expect(state()).toMatchObject({ liveBehindSec: 0, paused: false });
  world.host = () => CONNECTION_LOST;
  emit('onError', { error: CONNECTION_LOST });
  await pass(30);
  expect(state()).toMatchObject({ reconnecting: true });
  world.host = () => 'plays';
  await pass(15);
  expect(state()).toMatchObject({ reconnecting: false, liveBehindSec: 0 });
});

test('autoplay blocked by the browser counts as a pause, not as a failure', async () => {
  const { world, pass, emit, state } = scriptedPlayback();
  await pass(0.25);
  emit('onPausedByDevice', { paused: true });
  await pass(120);
  expect(state()).toMatchObject({ paused: true, buffering: false, error: null, activeEngine: 'exo' });
  expect([world.opened.length, world.reports]).toEqual([1, []]);
});
