import { describe, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { PlayerCommand, PlayerEngineState } from '#/playback/engineTypes';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import type { Playback } from '../playback';
import { createControlsStore } from './controlsStore';
import { createGestures } from './gestures';
import { playbackEndAt } from './playerClock';
import { createTransport, type PartyControl } from './transport';

const WIDTH = 800;
const [LEFT, LEFT_OF_CENTRE, RIGHT] = [50, 300, 750];

function player(film: Partial<PlayerEngineState> = {}, inParty: Partial<PartyControl> = {}) {
  const { clock, pass } = createSimulatedTime(0);
  const playing = { time: 100, duration: 600, loaded: true, paused: false, playbackRate: 1, error: null, ...film };
  const store = createStore(() => playing as PlayerEngineState);
  const playback = {
    store,
    getPaused: () => store.getState().paused,
    getLivePosition: () => store.getState().time,
    sendCommand(command: PlayerCommand) {
      if (command.type === 'seek') store.setState({ time: command.time });
      else if (command.type === 'setPlaybackRate') store.setState({ playbackRate: command.rate });
      else store.setState({ paused: command.type === 'pause' });
    },
  } as unknown as Playback;
  const room = { emitPlay: vi.fn(), emitPause: vi.fn(), emitSeek: vi.fn() };
  const party = {
    isInParty: false,
    screen: 'film' as const,
    isHost: false,
    guestCanControl: () => true,
    getFilmPosition: () => null,
    ...room,
    ...inParty,
  };
  const controls = createControlsStore(clock);
  const toggleFullScreen = vi.fn();
  const transport = createTransport({ playback, clock, party: () => party, showJump: controls.getState().showJump });
  const gestures = createGestures({
    playback,
    controls,
    seekBy: transport.seekBy,
    toggleFullScreen,
    isInParty: () => party.isInParty,
  });
  controls.getState().showControls();
  return {
    pass,
    room,
    toggleFullScreen,
    transport,
    gestures,
    store,
    film: store.getState,
    controls: controls.getState,
    tap: (...places: number[]) => {
      for (const x of places) gestures.tap(x, WIDTH, clock.now());
    },
  };
}

type Controls = ReturnType<ReturnType<typeof player>['controls']>;

describe('the controls', () => {
  test.each<[string, (controls: Controls) => void, (controls: Controls) => void]>([
    ['a pause', (c) => c.setStill(true), (c) => c.setStill(false)],
    ['a panel', (c) => c.openPanel('speed'), (c) => c.closePanel()],
    ['a drag', (c) => c.setScrubbing(true), (c) => c.setScrubbing(false)],
    ['the opening of the film', (c) => c.setCovered(true), (c) => c.setCovered(false)],
  ])('stay visible during %s, whatever the mouse does, and hide four seconds after it', async (_, begin, end) => {
    const { controls, pass } = player();
    await pass(3000);
    begin(controls());
    controls().showControls();
    await pass(60_000);
    end(controls());
    await pass(3999);
    expect(controls().visibility).toBe('shown');
    await pass(1);
    expect(controls().visibility).toBe('fading');
    await pass(300);
    expect(controls().visibility).toBe('hidden');
  });

  test('hide later while one of them has focus', async () => {
    const { controls, pass } = player();
    controls().setFocused(true);
    await pass(30_000);
    expect(controls().visibility).toBe('shown');
    await pass(10_300);
    expect(controls().visibility).toBe('hidden');
  });

  test('stay visible if they are shown again while fading', async () => {
    const { controls, pass } = player();
    await pass(4100);
    controls().setStill(true);
    await pass(10_000);
    expect(controls().visibility).toBe('shown');
  });
});

describe('taps', () => {
  test.each([
    ['two on the left', {}, [LEFT, LEFT], 90, 'shown'],
    ['a third is a first one again', {}, [RIGHT, RIGHT, RIGHT], 110, 'fading'],
    ['one on each side', {}, [LEFT, RIGHT], 100, 'fading'],
    ['one in the middle between two', {}, [LEFT, LEFT_OF_CENTRE, LEFT], 100, 'shown'],
    ['near the start', { time: 5 }, [LEFT, LEFT], 0, 'shown'],
    ['near the end', { time: 595 }, [RIGHT, RIGHT], 600, 'shown'],
    ['live', { isLive: true }, [RIGHT, RIGHT], 100, 'shown'],
    ['before the length is known', { duration: 0, loaded: false }, [RIGHT, RIGHT], 100, 'shown'],
    ['without a length', { duration: 0, bufferedTime: 106 }, [RIGHT, RIGHT], 105, 'shown'],
  ])('%s', async (_, state, places, time, visibility) => {
    const { tap, film, controls, pass } = player(state);
    await pass(5000);
    tap(...places);
    expect([film().time, controls().visibility]).toEqual([time, visibility]);
  });

  test('that are too far apart do not seek', async () => {
    const { tap, film, pass } = player();
    tap(RIGHT);
    await pass(350);
    tap(RIGHT);
    expect(film().time).toBe(100);
  });

  test('two in the middle toggle full screen, and leave the controls as they were', async () => {
    const { tap, controls, toggleFullScreen, pass } = player();
    // The last two are too far apart.
    for (const wait of [499, 1000, 500, 0]) {
      tap(LEFT_OF_CENTRE);
      await pass(wait);
    }
    expect([toggleFullScreen.mock.calls, controls().visibility]).toEqual([[[0]], 'shown']);
  });

  test('jumps add up if they have the same direction and follow quickly', async () => {
    const { transport, controls, pass } = player();
    const shown = [];
    for (const [wait, seconds] of [
      [0, 10],
      [600, 30],
      [600, -10],
      [700, -10],
    ] as const) {
      await pass(wait);
      transport.seekBy(seconds);
      shown.push(controls().feedback?.jump.seconds);
    }
    await pass(870);
    expect([...shown, controls().feedback]).toEqual([10, 40, -10, -10, null]);
  });
});

describe('holding on', () => {
  test('doubles the speed until the finger lifts or the film pauses', async () => {
    const { gestures, film, store, pass } = player({ playbackRate: 1.5 });
    await pass(5000);
    const rates = [];
    const pause = () => {
      store.setState({ paused: true });
      gestures.checkHold();
    };
    for (const end of [gestures.release, pause]) {
      gestures.longPress(RIGHT, WIDTH, 0);
      gestures.checkHold();
      rates.push(film().playbackRate);
      end();
      rates.push(film().playbackRate);
    }
    expect(rates).toEqual([2, 1.5, 2, 1.5]);
  });

  test.each([
    ['on the left half', {}, {}, LEFT_OF_CENTRE],
    ['at double speed', { playbackRate: 2 }, {}, RIGHT],
    ['live', { isLive: true }, {}, RIGHT],
    ['in a party', {}, { isInParty: true, isHost: true }, RIGHT],
  ])('is a tap %s', async (_, state, party, x) => {
    const { gestures, controls, pass } = player(state, party);
    await pass(5000);
    gestures.longPress(x, WIDTH, 0);
    expect([gestures.hold.getState().phase, controls().visibility]).toEqual(['idle', 'shown']);
  });
});

describe('in a party', () => {
  test('the actions of the host are sent to the room, and a play waits for the common start', async () => {
    const { transport, room, film, pass } = player({}, { isInParty: true, isHost: true });
    transport.seekBy(30);
    transport.togglePlay();
    transport.togglePlay();
    expect([room.emitSeek, room.emitPause, room.emitPlay].map(({ mock }) => mock.calls)).toEqual([
      [[130]],
      [[130]],
      [[130]],
    ]);
    await pass(1999);
    expect(film().paused).toBe(true);
    await pass(1);
    expect(film().paused).toBe(false);
  });

  test.each([
    ['another source opens', { loaded: false, time: 0 }, 800],
    ['a short clip is shown instead of the film', { time: 15, duration: 15 }, 800],
    ['such a clip has ended', { time: 15, duration: 15, ended: true }, 800],
    [
      'a clip replaces the film',
      { time: 15, duration: 150, isClip: true, source: { uri: '', startPositionSeconds: 400 } },
      400,
    ],
  ])('a host who presses a media key while %s keeps the position of the room', (_, film, position) => {
    const host = { isInParty: true, isHost: true, getFilmPosition: () => position };
    const { transport, room } = player({ ...film, paused: true }, host);
    transport.togglePlay();
    expect([room.emitPlay.mock.calls, room.emitSeek.mock.calls]).toEqual([[[position]], []]);
  });

  test.each([true, false])('a guest never seeks, and pauses when the room allows it: %s', (allowed) => {
    const { transport, film, controls } = player({}, { isInParty: true, guestCanControl: () => allowed });
    transport.seekTo(10);
    transport.seekBy(30);
    transport.togglePlay();
    expect([film().time, controls().feedback, film().paused]).toEqual([100, null, allowed]);
  });

  test('a guest can’t play the film again after its end', () => {
    const { transport, room } = player({ ended: true, paused: true }, { isInParty: true });
    transport.togglePlay();
    expect(room.emitPlay).not.toHaveBeenCalled();
  });
});

test.each([
  [0, 3600, 2, false, 1_800_000],
  [700, 600, 1, false, 0],
  [0, 60, 0, false, 60_000],
  [0, 0, 1, false, null],
  [0, 60, 1, true, null],
])('at %d of %d seconds, rate %d, live %s, the film ends at %s', (position, duration, rate, isLive, end) => {
  expect(playbackEndAt(0, position, duration, rate, isLive)).toBe(end);
});
