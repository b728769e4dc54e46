import { expect, test } from 'vitest';
import { wait } from '#/core/clock';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { DEFAULT_SETTINGS } from '#/core/settings/profileSettings';
import type { VideoTextTrack } from '#/platform/video/videoView';
import { createSimulatedTime } from '../../tests/simulation/simulatedTime';
import { cueTimesOf, dialogue, retimed } from '../../tests/support/subtitleFixtures';
import { createChosenTracks } from './choice/chosenTracks';
import type { TrackServices } from './session/trackServices';
import { createStoredEntries } from './storedEntries';
import { createSubtitleTimingMemory } from './timing/subtitleTimingMemory';
import { createTrackSession } from './trackSession';
import type { OnlineSubtitle, SavedTrackChoices, TrackInput, TrackState } from './trackTypes';

const video = dialogue(120);
const FILES = {
  eng: [{ start: 10, end: 12, text: 'Hello', region: 'bottom' as const }],
  fre: [{ start: 10, end: 12, text: 'Bonjour', region: 'bottom' as const }],
  ger: retimed(video, (seconds) => seconds + 3),
  /** Made for the same film at 25 frames per second. */
  ita: retimed(video, (seconds) => (seconds * 23.976) / 25),
  por: [],
  pob: [],
};
const NOTICE = [{ start: 0, end: 14_399, text: 'Limit reached', region: 'bottom' as const }];
const [ENGLISH, FRENCH, LATE, FAST, BRAZILIAN] = [0, 1, 2, 3, 5];
const SEARCH_MS = 500;
const SLOW_MS = 14_000;
const LOAD_MS = 200;

interface Offer {
  /** A second add-on offers the same languages. */
  isDouble?: boolean;
  /** All add-ons are offline at first. */
  isOffline?: boolean;
  /** The language that only a slow add-on offers. */
  slow?: string;
  /** The language whose file has been deleted. */
  gone?: string;
  /** The number of file requests that fail before one succeeds. */
  failures?: number;
  /** The add-on numbers its files anew for each search. */
  isRenumbered?: boolean;
  /** Downloads of a file have different adverts. */
  hasAdverts?: boolean;
  /** The number of file requests that an add-on refuses. */
  refusals?: Record<string, number>;
  /** The first add-on only sends a notice. */
  hasNotice?: boolean;
}

/** A run of the app, in which the player can be opened several times. */
function createApp({ slow, gone, failures = 0, refusals = {}, ...offer }: Offer = {}) {
  const { isDouble, isOffline, isRenumbered, hasAdverts, hasNotice } = offer;
  const { clock, pass } = createSimulatedTime(0);
  const crumbs: string[] = [];
  const reports: string[] = [];
  const searches: unknown[] = [];
  const loads: string[] = [];
  const refusalsLeft = { ...refusals };
  /** URLs that were requested besides the player's own requests. */
  const probed: string[] = [];
  const stored = new Map<string, unknown>();
  const storage = {
    getJSON: <Value>(key: string) => (stored.get(key) ?? null) as Value,
    setJSON: (key: string, value: unknown) => void stored.set(key, value),
  };
  const services: TrackServices = {
    clock,
    probe(url) {
      probed.push(url);
      return {
        size: Promise.resolve(9),
        hash: () => (url.includes('slow') ? new Promise(() => {}) : Promise.resolve('hash')),
        mkvCues: async () => ({ counts: new Map([[7, 120]]), times: new Map([[7, cueTimesOf(video)]]) }),
      };
    },
    async search({ extras, onFound }) {
      searches.push(extras);
      await wait(clock, SEARCH_MS);
      const release = extras?.filename === 'other.mkv' ? 'other-' : '';
      const found = (isDouble ? ['a', 'b'] : ['a']).flatMap((addon) =>
        Object.keys(FILES).map((languageCode, index) => {
          const sourceAddonId = languageCode === slow ? 'slow' : addon;
          const name = isRenumbered ? (index + searches.length) % 6 : languageCode;
          const id = `${sourceAddonId}:${release}${name}`;
          const downloadUrl = `https://${sourceAddonId}/${release}${languageCode}`;
          return { id, languageCode, sourceAddonId, downloadUrl } as OnlineSubtitle;
        }),
      );
      if (isOffline) {
        void wait(clock, SLOW_MS).then(() => onFound?.(found));
        return [];
      }
      if (slow) {
        onFound?.(found.filter(({ languageCode }) => languageCode !== slow));
        await wait(clock, SLOW_MS);
        // The slow add-on is the first in the list, and has a German subtitle too.
        return [{ ...found[LATE]!, id: 'slow:ger', sourceAddonId: 'slow' }, ...found];
      }
      return found;
    },
    async load({ languageCode, sourceAddonId }) {
      loads.push(languageCode);
      await wait(clock, LOAD_MS);
      if (languageCode === gone) return 'unusable';
      if (failures-- > 0) return null;
      const left = refusalsLeft[sourceAddonId] ?? 0;
      refusalsLeft[sourceAddonId] = left - 1;
      if (left > 0) return 'refused';
      if (hasNotice && sourceAddonId === 'a') return { cues: NOTICE, textKey: 'notice' };
      const advert = hasAdverts ? loads.length % 3 : '';
      return { cues: [...FILES[languageCode as 'eng']], textKey: languageCode + advert };
    },
    syncMemory: new Map(),
    timingMemory: createSubtitleTimingMemory(createStoredEntries(storage, 'timing', clock.now)),
    chosenTracks: createChosenTracks(
      createStoredEntries(storage, 'tracks', clock.now),
      createStoredEntries(storage, 'languages', clock.now),
    ),
    breadcrumb: (text) => crumbs.push(text),
    log: () => {},
    reportTiming: (line) => reports.push(line),
  };

  function open(more: Partial<TrackInput> = {}) {
    const input: TrackInput = {
      stream: { url: 'https://host/a.mkv' },
      engine: 'exo',
      settings: DEFAULT_SETTINGS,
      catalogId: 'tt1',
      ...more,
    };
    const session = createTrackSession(input, services);
    const { handlers, send } = session;
    /** Each track is written as "eng" or "eng Title". */
    const listed = (tracks: string[]) =>
      tracks.map((track, index) => {
        const [language, title] = track.split(/ (.*)/);
        return { index, language, title, srcId: 7 + index, supported: true } as VideoTextTrack;
      });
    return {
      ...session,
      close: session.open(),
      state: session.store.getState,
      text: () => session.store.getState().activeCue.bottom,
      change: (changed: Partial<TrackInput>) => session.setInput({ ...input, ...changed }),
      at: (time: number, paused = true, rate = 1) => session.setPlayback({ time, paused, rate, duration: 500 }),
      setTextTracks: (...languages: string[]) =>
        handlers.onTextTracks({ nativeEvent: { textTracks: listed(languages) } }),
      setAudioTracks: (...languages: string[]) =>
        handlers.onAudioTracks({ nativeEvent: { audioTracks: listed(languages) } }),
      times: () => handlers.onSubtitleCueTimes({ nativeEvent: { tracks: [{ index: 0, ...cueTimesOf(video) }] } }),
      shift: (offsetSeconds: number) => send({ type: 'setSubtitleOffset', offsetSeconds }),
      async pick(idx: number) {
        await pass(SEARCH_MS);
        send({ type: 'selectOnlineSubtitle', idx });
        await pass(LOAD_MS);
      },
    };
  }
  return { open, pass, crumbs, reports, searches, loads, probed };
}

test('a film without embedded tracks gets an online subtitle, which stays in time between position reports', async () => {
  const { open, pass } = createApp();
  const player = open();
  await pass(SEARCH_MS + 2999);
  expect(player.state().activeOnlineSubIdx).toBeNull();
  await pass(1 + LOAD_MS);
  expect(player.state()).toMatchObject({ activeOnlineSubIdx: ENGLISH, subtitleAutoPicked: true, subtitleKind: 'text' });
  expect(player.savedChoices()).toEqual({});
  player.at(9.5);
  await pass(5000);
  player.at(8.4, false, 2);
  await pass(795);
  expect(player.text()).toBeNull();
  await pass(15);
  expect(player.text()).toBe('Hello');
  player.at(8.4, true, 2);
  expect(player.text(), 'paused without a new report').toBe('Hello');
});

test('a better language replaces an automatic choice in one step, but never the choice of the user', async () => {
  const { open, pass } = createApp();
  const settings = { ...DEFAULT_SETTINGS, subtitleLanguage: 'fr' };
  const [left, chosen] = [open({ settings }), open({ settings })];
  const seen: Partial<TrackState>[] = [];
  left.store.subscribe(({ selectedTextTrack, activeOnlineSubIdx }) =>
    seen.push({ selectedTextTrack, activeOnlineSubIdx }),
  );
  left.setTextTracks('ita', 'eng');
  chosen.setTextTracks('ita', 'eng');
  chosen.send({ type: 'selectSubtitle', id: '0' });
  await pass(10_000);
  expect(seen).toEqual([
    { selectedTextTrack: { type: 'index', value: 1 }, activeOnlineSubIdx: null },
    { selectedTextTrack: { type: 'disabled' }, activeOnlineSubIdx: FRENCH },
  ]);
  expect(chosen.savedChoices()).toEqual({ subtitleId: 'embedded:ita', subtitleOffset: 0 });
});

test.each([
  ['off', 'off', 'off', 2],
  ['embedded:it', '1', '1', 2],
  ['embedded:ger', '0', '0', 0],
  ['addon:a:fre', null, FRENCH, 2],
  ['addon:pob', null, BRAZILIAN, 2],
  ['addon:gone', null, '0', 0],
  ['ger', '0', LATE, 2],
])('the saved choice %j', async (initialSubtitleId, beforeSearch, afterSearch, offset) => {
  const { open, pass } = createApp();
  const player = open({ initialSubtitleId, initialSubtitleOffset: 2 });
  const inUse = () => player.state().activeOnlineSubIdx ?? player.state().selectedSubtitleId;
  // The subtitle was chosen on another device, so nothing is known of it, and a forced one may replace it.
  player.setTextTracks('eng', 'ita Forced');
  expect(inUse()).toBe(beforeSearch);
  await pass(SEARCH_MS);
  expect(inUse()).toBe(afterSearch);
  // All embedded tracks share one offset.
  expect(player.state().subtitleOffset).toBe(initialSubtitleId === 'embedded:ger' ? 2 : offset);
});

test.each([
  ['a better language replaces an automatic choice', 'fre', 'fre', null, 'a:eng', 'slow:fre'],
  ['another file in the same language does not', 'fre', 'ger', null, 'a:ger', 'a:ger'],
  ['a missing subtitle is chosen later', 'eng', 'eng', null, undefined, 'slow:eng'],
  ['a saved file is waited for', 'fre', 'eng', 'addon:slow:fre', undefined, 'slow:fre'],
  ['a saved language is restored once it is found', 'fre', 'eng', 'addon:fre', 'a:eng', 'slow:fre'],
])('a slow add-on does not hold up the others: %s', async (_case, slow, language, initialSubtitleId, early, late) => {
  const { open, pass } = createApp({ slow });
  const player = open({ initialSubtitleId, settings: { ...DEFAULT_SETTINGS, subtitleLanguage: language } });
  const inUse = () => {
    const { onlineSubtitles, activeOnlineSubIdx } = player.state();
    return onlineSubtitles[activeOnlineSubIdx ?? -1]?.id;
  };
  await pass(SEARCH_MS);
  expect(player.state().onlineSubtitles).toHaveLength(5);
  await pass(3000);
  expect(inUse()).toBe(early);
  await pass(SLOW_MS);
  expect([inUse(), player.state().onlineSubtitles.length]).toEqual([late, 7]);
});

test.each([
  ['eng', null, 'fre'],
  ['pob', 'addon:a:pob', 'por'],
])('an unusable file in %s is replaced, unless the user has just chosen it', async (gone, saved, other) => {
  const { open, pass } = createApp({ gone });
  const settings = { ...DEFAULT_SETTINGS, secondarySubtitleLanguage: 'fr' };
  const player = open({ settings, initialSubtitleId: saved, initialSubtitleOffset: 2 });
  const inUse = () => Object.keys(FILES)[player.state().activeOnlineSubIdx ?? -1];
  await pass(SEARCH_MS + 3000 + 2 * LOAD_MS);
  expect([inUse(), player.state().subtitleOffset]).toEqual([other, 0]);
  await player.pick(Object.keys(FILES).indexOf(gone));
  expect(inUse()).toBe(gone);
});

const SAVED = { subtitleId: 'addon:a:fre', subtitleOffset: 2 };

test.each<[string, Offer, SavedTrackChoices, string, number | undefined]>([
  ['another add-on', { isDouble: true, refusals: { a: 2 } }, {}, 'b:eng', undefined],
  ['another add-on, for a saved file', { isDouble: true, refusals: { a: 2 } }, SAVED, 'b:fre', 2],
  ['the same add-on, if that was short', { isDouble: true, refusals: { a: 1 } }, SAVED, 'a:fre', 1],
  ['the same add-on later, if no other has one', { refusals: { a: 2 } }, SAVED, 'a:fre', 1],
  ['the same add-on later, if all refuse', { isDouble: true, refusals: { a: 2, b: 2 } }, SAVED, 'a:fre', 1],
])('after a refusal, a subtitle comes from %s', async (_case, offer, saved, id, savedOffset) => {
  const { open, pass } = createApp(offer);
  const player = open({ initialSubtitleId: saved.subtitleId, initialSubtitleOffset: saved.subtitleOffset });
  await pass(SEARCH_MS + 20_000);
  player.at(12);
  const { onlineSubtitles, activeOnlineSubIdx } = player.state();
  expect(onlineSubtitles[activeOnlineSubIdx ?? -1]?.id).toBe(id);
  expect(player.text()).toBe(id.endsWith('fre') ? 'Bonjour' : 'Hello');
  expect(player.savedChoices()).toEqual(saved);
  player.shift(1);
  expect(player.savedChoices().subtitleOffset, 'after a correction').toBe(savedOffset);
});

test.each<[string, Offer, string, number]>([
  ['no other add-on has one', {}, 'a:ger', 1],
  ['another add-on refuses too', { isDouble: true, refusals: { b: 2 } }, 'a:ger', 4],
  ['a slower add-on has one', { slow: 'eng' }, 'slow:ger', 2],
])('a notice in place of a file is shown until another is found: %s', async (_case, offer, id, count) => {
  for (const initialSubtitleId of [null, 'addon:a:ger']) {
    const { open, pass, loads } = createApp({ ...offer, hasNotice: true });
    const player = open({ initialSubtitleId, settings: { ...DEFAULT_SETTINGS, subtitleLanguage: 'ger' } });
    player.at(1);
    await pass(SEARCH_MS + 10_000);
    expect(player.text()).toBe('Limit reached');
    await pass(SLOW_MS + 60_000);
    const { onlineSubtitles, activeOnlineSubIdx } = player.state();
    expect([onlineSubtitles[activeOnlineSubIdx ?? -1]?.id, loads.length]).toEqual([id, count]);
  }
});

test('a refused file that the user chose stays selected, and is requested again', async () => {
  const { open, pass } = createApp({ isDouble: true, refusals: { a: 1 } });
  const player = open();
  await player.pick(FRENCH);
  await pass(5000 + LOAD_MS);
  player.at(11);
  expect([player.state().activeOnlineSubIdx, player.text()]).toEqual([FRENCH, 'Bonjour']);
});

test('a failed file is retried, until another one is chosen', async () => {
  const { open, pass, loads } = createApp({ failures: 5 });
  const player = open();
  player.at(11);
  await player.pick(ENGLISH);
  await pass(5000 + LOAD_MS);
  await player.pick(FRENCH);
  await pass(15_000 + 2 * LOAD_MS);
  expect([player.text(), loads]).toEqual([null, ['eng', 'eng', 'fre', 'fre', 'fre']]);
  await pass(20_000 + LOAD_MS);
  expect([player.text(), loads.length]).toEqual(['Bonjour', 6]);
});

test.each([
  ['from the same add-on', [], Object.keys(FILES).length + FRENCH],
  ['with all dialogue', ['Signs & Songs', 'Full'], 1],
  ['with signs only', ['Full', 'Signs & Songs'], 1],
])('the next episode gets a subtitle like the last: %s', async (_case, titles, chosen) => {
  const { open, pass } = createApp({ isDouble: true });
  const subtitles = titles.map((title) => ({ url: '', language: 'fre', title, isForced: false }));
  const mediaServer = { entryId: 'home', subtitles } as unknown as ServerPlayRef;
  const first = open({ mediaServer, season: 1, episode: 1 });
  await first.pick(chosen);
  first.close();
  const next = open({ mediaServer, season: 1, episode: 2, initialSubtitleId: 'addon:fre' });
  await pass(SEARCH_MS);
  expect(next.state().activeOnlineSubIdx).toBe(chosen);
});

test('with subtitles off by default, none is chosen or saved', async () => {
  const { open, pass } = createApp();
  const player = open({
    settings: { ...DEFAULT_SETTINGS, subtitlesOffByDefault: true },
    initialSubtitleId: 'embedded:eng',
  });
  player.setTextTracks('eng');
  await pass(10_000);
  expect([player.state().selectedSubtitleId, player.savedChoices()]).toEqual(['off', {}]);
  player.send({ type: 'selectSubtitle', id: '0' });
  const { subtitleId } = player.savedChoices();
  player.change({ stream: { url: 'https://host/b.mkv' }, initialSubtitleId: subtitleId, sourceSwitchSave: true });
  player.setTextTracks('ita', 'eng');
  expect(player.state().selectedSubtitleId).toBe('1');
});

test("a subtitle burned in by the media server replaces the player's own, and isn't saved as none", () => {
  const mediaServer = { subtitles: [], subtitleStreamIndex: 5 } as unknown as ServerPlayRef;
  const player = createApp().open({ mediaServer, initialSubtitleId: 'embedded:eng' });
  player.setTextTracks('eng');
  expect([player.state().selectedSubtitleId, player.savedChoices()]).toEqual(['off', {}]);
});

test.each([false, true])('an offset is kept for its own subtitle (adverts: %s)', async (hasAdverts) => {
  const { open, reports } = createApp({ hasAdverts });
  const first = open();
  await first.pick(ENGLISH);
  first.shift(2.5);
  first.at(13);
  expect([first.text(), first.state().subtitleDelayMs]).toEqual(['Hello', 0]);
  await first.pick(FRENCH);
  expect([first.text(), first.state().subtitleOffset]).toEqual([null, 0]);
  first.shift(-400);
  expect(first.savedChoices()).toEqual({ subtitleId: 'addon:a:fre', subtitleOffset: -300 });
  first.close();
  expect(reports[0]).toBe('hash=y files=6 rank=1 method=manual auto=n corrected=y bucket=2-10s');

  const again = open({ stream: { url: 'https://host/a.mkv?token=new' } });
  await again.pick(ENGLISH);
  expect(again.state().subtitleOffset).toBe(2.5);
  again.shift(4);
  const third = open();
  await third.pick(ENGLISH);
  expect(third.state().subtitleOffset).toBe(4);
  const otherFile = open({ stream: { url: 'https://host/b.mkv' } });
  await otherFile.pick(ENGLISH);
  expect(otherFile.state().subtitleOffset).toBe(0);
});

test('a saved subtitle that is unavailable stays saved, unless another one is chosen', async () => {
  const app = createApp({ isOffline: true });
  const player = app.open({ initialSubtitleId: 'addon:a:fre', initialSubtitleOffset: 2 });
  player.setTextTracks('eng');
  await app.pass(SEARCH_MS);
  expect(player.state().selectedSubtitleId).toBe('0');
  expect(player.savedChoices()).toEqual({ subtitleId: 'addon:a:fre', subtitleOffset: 2 });
  player.send({ type: 'selectSubtitle', id: 'off' });
  expect(player.savedChoices()).toEqual({ subtitleId: 'off', subtitleOffset: 0 });
});

test('if another release has other files, one in the chosen language is restored, also in a later episode', async () => {
  const { open, pass } = createApp();
  const first = open({ season: 1, episode: 1 });
  await first.pick(FRENCH);
  first.close();
  const settings = { ...DEFAULT_SETTINGS, subtitlesOffByDefault: true };
  const next = { season: 1, episode: 2, settings, sourceSwitchSave: true };
  const player = open({ ...next, initialSubtitleId: 'addon:fre' });
  await pass(SEARCH_MS + LOAD_MS);
  const { subtitleId: initialSubtitleId } = player.savedChoices();
  expect(initialSubtitleId).toBe('addon:a:fre');
  player.change({ ...next, stream: { url: 'https://host/other.mkv' }, initialSubtitleId });
  await pass(SEARCH_MS + LOAD_MS);
  expect(player.savedChoices()).toEqual({ subtitleId: 'addon:a:other-fre', subtitleOffset: 0 });
});

test('if an add-on now uses the id of the chosen file for another language, the language is restored', async () => {
  const { open, pass } = createApp({ isRenumbered: true });
  const first = open();
  await first.pick(FRENCH);
  const next = open({ initialSubtitleId: first.savedChoices().subtitleId });
  await pass(SEARCH_MS + LOAD_MS);
  expect(next.state().activeOnlineSubIdx).toBe(FRENCH);
});

test('an unavailable subtitle keeps its own offset, not that of its replacement', async () => {
  const { open, pass } = createApp();
  const first = open();
  await first.pick(ENGLISH);
  first.shift(5);
  const next = open({ initialSubtitleId: 'addon:b:fre', initialSubtitleOffset: 2 });
  await pass(SEARCH_MS + 3000 + LOAD_MS);
  expect(next.state()).toMatchObject({ activeOnlineSubIdx: ENGLISH, subtitleOffset: 5 });
  expect(next.savedChoices()).toEqual({ subtitleId: 'addon:b:fre', subtitleOffset: 2 });
  const late = open({ initialSubtitleId: 'embedded:ita', initialSubtitleOffset: 2 });
  await pass(SEARCH_MS + 3000 + LOAD_MS);
  late.setTextTracks('ita');
  expect(late.state()).toMatchObject({ selectedSubtitleId: '0', subtitleOffset: 2 });
});

test('results of add-ons that were down only replace the subtitle in use if it was saved', async () => {
  const { open, pass } = createApp({ isOffline: true });
  const settings = { ...DEFAULT_SETTINGS, subtitleLanguage: 'fr' };
  const players = [null, 'addon:a:fre'].map((initialSubtitleId) => open({ settings, initialSubtitleId }));
  for (const player of players) player.setTextTracks('eng');
  await pass(SEARCH_MS + SLOW_MS + 5000);
  expect(players.map(({ state }) => state().activeOnlineSubIdx)).toEqual([null, FRENCH]);
  expect(players[0]?.state()).toMatchObject({ selectedSubtitleId: '0', onlineSubtitles: { length: 6 } });
});

test('the view shifts embedded tracks, and shows them earlier only if its engine can', () => {
  const player = createApp().open();
  player.setTextTracks('eng');
  player.shift(-2);
  expect(player.state()).toMatchObject({ subtitleTimingSupport: 'laterOnly', subtitleDelayMs: 0 });
  player.change({ engine: 'mpv' });
  expect(player.state()).toMatchObject({ subtitleTracks: [], selectedSubtitleId: '0', subtitleDelayMs: -2000 });
});

test.each(['exo', 'mpv'] as const)('on %s a late subtitle is aligned, and undoing that lasts', async (engine) => {
  const { open, crumbs, reports } = createApp();
  async function play() {
    const player = open({ engine });
    player.setTextTracks('ita');
    if (engine === 'exo') player.times();
    await player.pick(LATE);
    player.at(video[0]!.start + 0.1);
    return player;
  }
  const first = await play();
  expect([first.text(), first.state().subtitleSyncNoticeId]).toEqual(['Line 0', 1]);
  first.close();
  expect(reports[0]).toContain('method=a3plus auto=y');
  const second = await play();
  expect([second.text(), second.state().subtitleSyncNoticeId]).toEqual(['Line 0', 1]);
  second.send({ type: 'undoSubtitleSync' });
  expect(second.text()).toBeNull();
  expect((await play()).state().subtitleSyncActive).toBe(false);
  expect(crumbs.filter((crumb) => crumb.startsWith('sub_sync'))).toEqual(['sub_sync:applied:ok:0', 'sub_sync:undone']);
});

test('a subtitle with a remembered correction is not aligned', async () => {
  const { open, pass, crumbs } = createApp();
  const first = open();
  first.setTextTracks('ita');
  await first.pick(LATE);
  await pass(1500);
  expect(crumbs.at(-1)).toBe('sub_sync:skipped:no-reference:0');
  first.shift(-3);
  const second = open();
  second.setTextTracks('ita');
  second.times();
  await second.pick(LATE);
  expect(second.state()).toMatchObject({ subtitleOffset: -3, subtitleSyncActive: false });
  expect(crumbs.slice(-2)).toEqual(['sub_timing:restored:manual', 'sub_sync:skipped:manual-offset:0']);
  second.shift(0);
  await pass(1000);
  expect(second.state().subtitleSyncActive).toBe(true);
});

test('a correction of an aligned subtitle is added to the alignment, also next time', async () => {
  const { open, pass } = createApp();
  const last = video.at(-1)!;
  async function play(more?: Partial<TrackInput>) {
    const player = open(more);
    player.setTextTracks('eng');
    player.times();
    await player.pick(FAST);
    await pass(1000);
    return player;
  }
  const first = await play();
  first.shift(0.5);
  first.at(last.start + 0.6);
  expect(first.text()).toBe(last.text);
  const { subtitleId, subtitleOffset } = first.savedChoices();
  first.close();

  const again = await play({ initialSubtitleId: subtitleId, initialSubtitleOffset: subtitleOffset });
  again.at(last.start + 0.6);
  expect([again.text(), again.state()]).toMatchObject([last.text, { subtitleOffset: 0.5, subtitleSyncActive: true }]);
  again.shift(0);
  again.at(last.start + 0.1);
  expect(again.text()).toBe(last.text);
});

test.each([
  [0.5, true],
  [-3, false],
])('whether a subtitle with a correction of %d s from another device is aligned: %s', async (offset, isAligned) => {
  const { open, pass } = createApp();
  const player = open({ initialSubtitleId: 'addon:a:ger', initialSubtitleOffset: offset });
  player.setTextTracks('ita');
  player.times();
  await pass(SEARCH_MS + LOAD_MS + 1000);
  expect(player.state()).toMatchObject({ subtitleOffset: offset, subtitleSyncActive: isAligned });
});

test('of several tracks in one language, the chosen one is restored, or on another device one with all dialogue', () => {
  const { open } = createApp();
  const texts = ['eng Signs & Songs', 'eng Full', 'eng Full (Studio)'];
  const played = (app: typeof open, saved: Partial<TrackInput>) => {
    const player = app(saved);
    player.setTextTracks(...texts);
    player.setAudioTracks('fre VFF', 'fre VFQ');
    return player;
  };
  const inUse = ({ state }: ReturnType<typeof played>) => [state().selectedSubtitleId, state().selectedAudioTrackId];
  for (const id of ['0', '2']) {
    const first = played(open, {});
    first.send({ type: 'selectSubtitle', id });
    first.send({ type: 'selectAudioTrack', id: '1' });
    const { subtitleId: initialSubtitleId, audioTrackId: initialAudioTrackId } = first.savedChoices();
    const saved = { initialSubtitleId, initialAudioTrackId };
    expect(saved).toEqual({ initialSubtitleId: 'embedded:eng', initialAudioTrackId: 'audio:fre' });
    expect(inUse(played(open, saved))).toEqual([id, '1']);
    expect(inUse(played(createApp().open, saved))).toEqual(['1', '0']);
  }
});

test.each<[string, string[], string | number, Offer?]>([
  ['ger', ['eng', 'ger Forced'], LATE],
  ['fre', ['ger', 'fre Forced'], FRENCH],
  ['fre', ['ger', 'fre Forced'], '0', { isOffline: true }],
  ['ger', ['ger Forced'], '0', { isOffline: true }],
  ['ger Forced', ['eng', 'ger Forced'], '1'],
  ['por Europeu', ['pob Brasil', 'por Europeu SDH'], '1'],
  ['ger English', ['ger SDH', 'ger English (US)'], '1'],
  ['ger English [SDH]', ['ger English (US)', 'ger SDH'], '1'],
])('after %j was chosen, a release with %j gets %j', async (chosen, others, expected, offer) => {
  const { open, pass } = createApp(offer);
  const settings = { ...DEFAULT_SETTINGS, subtitleLanguage: 'de' };
  const first = open({ settings });
  first.setTextTracks(chosen);
  first.send({ type: 'selectSubtitle', id: '0' });
  const next = open({ settings, initialSubtitleId: first.savedChoices().subtitleId });
  next.setTextTracks(...others);
  await pass(SEARCH_MS);
  expect(next.state().activeOnlineSubIdx ?? next.state().selectedSubtitleId).toBe(expected);
});

test("online subtitles of many other titles don't displace a chosen track", async () => {
  const { open, pass } = createApp();
  const play = (saved?: string) => {
    const player = open({ initialSubtitleId: saved });
    player.setTextTracks('eng Plain', 'eng Honorifics');
    return player;
  };
  const first = play();
  first.send({ type: 'selectSubtitle', id: '1' });
  for (let title = 0; title < 300; title++) open({ catalogId: `other${title}`, initialSubtitleId: 'addon:fre' });
  await pass(SEARCH_MS + LOAD_MS);
  expect(play(first.savedChoices().subtitleId).state().selectedSubtitleId).toBe('1');
});

test('a chosen track is found in other releases, even if they use another code for its language', () => {
  const { open } = createApp();
  const tracks = ['', ' Furigana'];
  let saved: Partial<TrackInput> = {};
  for (const language of ['jpn', 'ja', 'jpn']) {
    const player = open(saved);
    player.setTextTracks(...tracks.map((title) => language + title));
    if (!saved.initialSubtitleId) player.send({ type: 'selectSubtitle', id: '1' });
    expect(player.state().selectedSubtitleId).toBe('1');
    saved = { initialSubtitleId: player.savedChoices().subtitleId };
  }
});

test.each([
  ['audio:pt-BR', ['por', 'pt-BR']],
  ['audio:por', ['pt-BR', 'por']],
  ['audio:por', ['por Comentários do diretor', 'por Dublado']],
])('another device selects the second track for %s from %j', (initialAudioTrackId, audioTracks) => {
  const player = createApp().open({ initialAudioTrackId });
  player.setAudioTracks(...audioTracks);
  expect(player.state().selectedAudioTrackId).toBe('1');
});

test('a saved audio description is restored, but not replaced by a commentary', () => {
  const { open } = createApp();
  const first = open();
  first.setAudioTracks('eng', 'eng Audio description');
  first.send({ type: 'selectAudioTrack', id: '1' });
  const saved = { initialAudioTrackId: first.savedChoices().audioTrackId };
  const selectedFrom = (...audioTracks: string[]) => {
    const player = open(saved);
    player.setAudioTracks(...audioTracks);
    return player.state().selectedAudioTrackId;
  };
  expect([
    selectedFrom('eng', 'eng Commentary', 'eng Audio description'),
    selectedFrom('eng', 'eng Commentary'),
    selectedFrom('jpn', 'eng Commentary'),
  ]).toEqual(['2', '0', null]);
});

test.each([
  ['eng Surround', 'eng English'],
  ['eng Audio description', 'eng English (audio description)'],
])('after a change of engine, %j is found as %j by its index', (title, otherTitle) => {
  const player = createApp().open();
  player.setAudioTracks('eng', title);
  player.send({ type: 'selectAudioTrack', id: '1' });
  player.change({ engine: 'mpv' });
  player.setAudioTracks('eng', otherTitle);
  expect(player.state().selectedAudioTrackId).toBe('1');
});

test('the offset of an automatic choice is kept for its file, but not the choice itself', () => {
  const { open } = createApp();
  const player = open();
  player.setTextTracks('eng');
  player.shift(1.5);
  expect(player.savedChoices()).toEqual({});
  const [again, otherFile] = ['a', 'b'].map((name) => open({ stream: { url: `https://host/${name}.mkv` } }));
  again!.setTextTracks('ita', 'eng');
  otherFile!.setTextTracks('eng');
  expect(again!.state()).toMatchObject({ selectedSubtitleId: '1', subtitleOffset: 1.5 });
  expect(otherFile!.state().subtitleOffset).toBe(0);
});

test('a new source causes a new search, and late responses for the old one are ignored', async () => {
  const { open, pass, searches } = createApp();
  const player = open();
  await pass(SEARCH_MS);
  player.at(11);
  player.send({ type: 'selectOnlineSubtitle', idx: FRENCH });
  player.change({ stream: { url: 'https://slow/b.mp4' } });
  await pass(2999);
  expect(player.state()).toMatchObject({ onlineSubtitles: [], activeOnlineSubIdx: null, activeCue: { bottom: null } });
  await pass(1 + SEARCH_MS + 3000 + LOAD_MS);
  expect(player.text()).toBe('Hello');
  expect(searches).toEqual([
    { videoHash: 'hash', videoSize: '9', filename: 'a.mkv' },
    { videoSize: '9', filename: 'b.mp4' },
  ]);
});

test.each(['exo', 'mpv'] as const)(
  'on %s only the player sends requests to the host of a live channel',
  async (engine) => {
    const { open, pass, probed, searches } = createApp();
    open({ engine, type: 'tv' });
    await pass(SEARCH_MS);
    expect([searches.length, probed]).toEqual([1, []]);
  },
);

test('empty text right after a change of track is delayed', async () => {
  const { open, pass } = createApp();
  const player = open();
  const report = (text?: string) => player.handlers.onTimedText({ nativeEvent: { text } });
  player.setTextTracks('eng');
  report('One');
  report();
  await pass(499);
  expect(player.text()).toBe('One');
  await pass(2000);
  expect(player.text()).toBeNull();
  report('Two');
  report();
  expect(player.text()).toBeNull();
});

const videoTrack = (index: number, language: string, title = '') =>
  ({ index, language, title, supported: true, isDefault: language === 'jpn' }) as VideoTextTrack;

test('a track with few lines is replaced once the length of the film is known', async () => {
  const { open, pass } = createApp();
  const player = open();
  player.handlers.onTextTracks({ nativeEvent: { textTracks: [{ ...videoTrack(0, 'eng'), framesTag: '8' }] } });
  await pass(SEARCH_MS);
  expect(player.state().selectedSubtitleId).toBe('0');
  player.setPlayback({ time: 0, duration: 720, paused: true, rate: 1 });
  expect(player.state().activeOnlineSubIdx).toBe(ENGLISH);
});

test('audio is the saved track or one in the preferred language, and the choice of the user survives a change of engine', () => {
  const { open } = createApp();
  const restored = open({ initialAudioTrackId: 'audio:fr' });
  restored.setAudioTracks('eng', 'fre');
  expect([restored.state().selectedAudioTrackId, restored.savedChoices()]).toEqual([
    '1',
    { audioTrackId: 'audio:fre' },
  ]);
  restored.setTextTracks('eng', 'fre');
  restored.send({ type: 'selectSubtitle', id: '1' });
  restored.change({ engine: 'mpv' });
  expect(restored.savedChoices()).toMatchObject({ audioTrackId: 'audio:fre', subtitleId: 'embedded:fre' });
  restored.setAudioTracks('ita', 'fre', 'eng');
  expect(restored.state().selectedAudioTrack).toEqual({ type: 'index', value: 1 });
  restored.change({ engine: 'exo' });
  restored.setAudioTracks('eng', 'eng', 'fre', 'fre');
  expect(restored.state().selectedAudioTrack).toEqual({ type: 'index', value: 2 });

  const missing = open({ initialAudioTrackId: 'audio:jpn' });
  missing.setAudioTracks('fre', 'ita', 'eng');
  expect([missing.state().selectedAudioTrackId, missing.savedChoices()]).toEqual(['2', { audioTrackId: 'audio:jpn' }]);

  const foreign = open();
  const commentary = { ...videoTrack(2, 'eng', "Director's Commentary"), selected: true };
  foreign.handlers.onAudioTracks({
    nativeEvent: { audioTracks: [videoTrack(0, 'fre', 'VFF'), videoTrack(1, 'jpn'), commentary] },
  });
  expect(foreign.state().selectedAudioTrackId).toBe('1');
});
