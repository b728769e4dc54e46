import { describe, expect, test } from 'vitest';
import type { AddonVideo } from '#/addons/addonTypes';
import type { SkipSegment } from '#/playback/segments/skipSegments';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { createPromptsStore, type PromptInput } from './promptsStore';

const segment = (type: SkipSegment['type'], startTime: number, endTime: number): SkipSegment => ({
  type,
  startTime,
  endTime,
});
const INTRO = segment('intro', 30, 90);
const OUTRO = segment('outro', 2550, 2700);
const next = { id: 'next' } as AddonVideo;

function episode(input: Partial<PromptInput> = {}) {
  const { clock, pass } = createSimulatedTime(0);
  const done: string[] = [];
  let now = 0;
  const store = createPromptsStore(clock, {
    seek: (time) => done.push(`seek ${time}`),
    advance: ({ id }) => done.push(`${id} at ${now}`),
    close: () => done.push(`close at ${now}`),
  });
  const usual = {
    duration: 2700,
    endCountsFrom: 0,
    isLive: false,
    segments: [],
    skipIntro: false,
    next,
    autoNext: true,
    isInParty: false,
  };
  function at(time: number) {
    now = time;
    store.getState().update({ ...usual, ...input, time });
    return store.getState();
  }
  function playFrom(start: number) {
    for (let time = start; time <= (input.duration ?? 2700); time += 0.5) at(time);
    return done;
  }
  return { at, playFrom, done, pass, state: store.getState };
}

describe('skipping', () => {
  test('is offered in the first fifteen seconds', () => {
    const { at } = episode({ segments: [INTRO] });
    expect([29, 30, 44.9, 45].map((time) => at(time).offered)).toEqual([null, INTRO, INTRO, null]);
  });

  test.each([true, false])("is not for a party's guest, with skipIntro %s", (skipIntro) => {
    const { at, done } = episode({ segments: [INTRO], skipIntro, isPartyGuest: true });
    expect([at(30).offered, done]).toEqual([null, []]);
  });

  test('happens automatically only once, and never for the credits', async () => {
    const { at, done, pass, state } = episode({ segments: [INTRO, OUTRO], skipIntro: true });
    expect(at(30)).toMatchObject({ skipped: 'intro', offered: null });
    await pass(3000);
    expect(state().skipped).toBeNull();
    expect([at(31).offered, at(2550).offered]).toEqual([INTRO, OUTRO]);
    expect(done).toEqual(['seek 90']);
  });
});

describe('the end', () => {
  test('waits while a panel is open, and restarts the countdown once that is closed', () => {
    const info = { segments: [OUTRO], isPanelOpen: false };
    const { at, done } = episode(info);
    expect(at(2555).upNext).not.toBeNull();
    info.isPanelOpen = true;
    expect([at(2556).upNext, at(2580).upNext, at(2590).upNext]).toEqual([null, null, null]);
    info.isPanelOpen = false;
    expect(at(2591).upNext).not.toBeNull();
    at(2600);
    expect(done).toEqual([]);
    at(2601);
    expect(done).toEqual(['next at 2601']);
  });

  test.each([2698, 2700])(
    'an episode that has run to %i while a panel was open leaves the choice to the viewer',
    (time) => {
      const info = { isPanelOpen: true };
      const { at, done } = episode(info);
      at(time);
      info.isPanelOpen = false;
      expect(at(time).upNext).not.toBeNull();
      at(2700).playNext();
      expect(done).toEqual(['next at 2700']);
    },
  );

  test.each<[string, Partial<PromptInput>, string[]]>([
    ['without known credits the next episode follows at the very end', {}, ['next at 2698.5']],
    ['with them ten seconds into them', { segments: [OUTRO] }, ['next at 2560']],
    ['after a scene behind the credits', { segments: [OUTRO, segment('post-credits', 2600, 2640)] }, ['next at 2650']],
    ['an episode that may not go on by itself stays open', { autoNext: false }, []],
    ['the last episode closes', { next: undefined }, ['close at 2698.5']],
    ['but not in a party', { next: undefined, isInParty: true }, []],
    ['nor when a seek has led there', { next: undefined, endCountsFrom: 2705 }, []],
    ['which starts no next episode either', { endCountsFrom: 2705 }, []],
    ['nor a live stream', { isLive: true }, []],
    ['nor a clip', { duration: 50 }, []],
    ['a short episode closes without a card', { duration: 61 }, ['close at 59.5']],
  ])('%s', (_, input, done) => {
    expect(episode(input).playFrom(0)).toEqual(done);
  });

  test.each([2691, 2699])('staying at the end after a seek to %i starts the next episode', (time) => {
    const info = { endCountsFrom: time + 10 };
    const { at, playFrom, done } = episode(info);
    playFrom(time);
    expect([at(2700).upNext !== null, done]).toEqual([true, []]);
    info.endCountsFrom = 0;
    at(2700);
    expect(done).toEqual(['next at 2700']);
  });

  test('a position far past the end is ignored', () => {
    const { at, done } = episode({ next: undefined });
    at(2703);
    expect(done).toEqual([]);
  });

  test('a card restarts its countdown after a seek back', () => {
    const { at, playFrom } = episode({ segments: [OUTRO] });
    expect([2550, 2546, 2544].map((time) => at(time).upNext !== null)).toEqual([true, true, false]);
    expect(playFrom(2600)).toEqual(['next at 2610']);
  });

  test('a dismissed card does not come back, and nothing happens at the end', () => {
    const { at, playFrom, state } = episode({ segments: [OUTRO] });
    at(2551).dismissUpNext();
    expect([playFrom(2000), state().upNext]).toEqual([[], null]);
  });
});
