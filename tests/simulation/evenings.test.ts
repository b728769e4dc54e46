import { expect, test, vi } from 'vitest';
import type { Clock } from '#/core/clock';
import type { HistoryItem } from '#/library/history/historyItem';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import { FILM_S, PARTY_PICK, scriptedPlayback } from '../support/scriptedPlayback';
import { createRandom } from './simulatedTime';
import { createSimulatedWorld, type SimulatedWorld } from './simulatedWorld';

const RUNS = Number(process.env.KINZO_EVENINGS ?? 30);
const FIRST_SEED = Number(process.env.KINZO_SEED ?? 1);
const FILM = 'tt0000001';

/** A device with a player. Its timers don't fire while it sleeps. */
function addScreen(world: SimulatedWorld, name: string) {
  const device = world.addDevice(name, 'anna');
  let player: ReturnType<typeof scriptedPlayback> | null = null;
  let dueInSleep: (() => void)[] | null = null;
  const clock: Clock = {
    now: world.clock.now,
    after(ms, run) {
      let isCancelled = false;
      const runOnce = () => isCancelled || run();
      world.clock.after(ms, () => (dueInSleep ? void dueInSleep.push(runOnce) : runOnce()));
      return () => {
        isCancelled = true;
      };
    },
  };
  return {
    sleep(): void {
      dueInSleep = [];
      device.goOnline(false);
    },
    disconnect: () => device.goOnline(false),
    wake(onlineAfterMs: number): void {
      const due = dueInSleep ?? [];
      dueInSleep = null;
      for (const run of due) run();
      world.clock.after(onlineAfterMs, () => device.goOnline(true));
    },
    /** Resumes the open player. If there is none, opens one, by default at the position in the history. */
    play(input: Parameters<typeof scriptedPlayback>[0] = {}) {
      const library = device.library();
      const lastTime = library.getProgress(FILM);
      const resumeTime = resumeSecondsFor(lastTime);
      player ??= scriptedPlayback({ lastTime, ...(resumeTime && { resumeTime }), ...input }, undefined, {
        clock,
        library,
        isLibraryLoading: () => device.library().isLoading,
      });
      player.send({ type: 'play' });
      return player;
    },
    pause: () => player?.send({ type: 'pause' }),
    close(): void {
      player?.finishAtEnd();
      player?.saveProgressFinal();
      player?.close();
      player = null;
    },
  };
}

/**
 * Watches a film on two devices in turn, with a few seeks and parties. Returns the final position, and the account's
 * history entry.
 */
async function spendEvening(seed: number) {
  const random = createRandom(seed);
  const world = createSimulatedWorld(random);
  const screens = [addScreen(world, 'tv'), addScreen(world, 'tablet')];
  await world.pass(10_000);
  let position = 0;
  let isLook = false;

  for (let visit = 0; visit < 8 && position < FILM_S * 0.8; visit++) {
    const screen = random.pick(screens);
    // Never two short looks in a row, since together they may last a minute, after which their position is saved.
    isLook = visit > 0 && !isLook && random.happens(0.5);
    screen.wake(random.pick([10, 2000, 15_000]));
    const elsewhere = [{}, { resumeTime: 0 }, { resumeTime: random.between(10, FILM_S), sourceInfo: PARTY_PICK }];
    const player = screen.play(isLook ? random.pick(elsewhere) : {});
    await world.pass(3000);
    if (isLook) {
      await world.pass(random.between(1, 45) * 1000);
      const seen = player.getPosition();
      if (seen > position && seen < position + 60) position = seen;
    } else {
      if (Math.abs(player.getPosition() - position) > 60) player.send({ type: 'seek', time: position });
      await world.pass(random.between(80, 900) * 1000);
      position = player.getPosition();
    }
    const leave = random.pick([screen.close, screen.pause, screen.sleep]);
    leave();
    await world.pass(1000);
    if (leave === screen.pause && random.happens(0.5)) screen.disconnect();
    await world.pass(random.pick([2, 40, 300, 3600]) * 1000);
  }
  if (random.happens(0.5)) {
    const screen = random.pick(screens);
    screen.wake(2000);
    const player = screen.play();
    await world.pass(3000);
    player.send({ type: 'seek', time: FILM_S * 0.9 });
    await world.pass(700_000);
    screen.close();
    position = FILM_S;
  }

  for (const screen of screens) screen.wake(10);
  await world.pass(10_000);
  for (const screen of screens) screen.close();
  await world.pass(240_000);
  const history = world.account.history.list('anna') as unknown as HistoryItem[];
  return { position, row: history.find(({ imdbId }) => imdbId === FILM) };
}

test('the account has the position of a film watched on two devices', async () => {
  for (const log of ['log', 'warn'] as const) vi.spyOn(console, log).mockImplementation(() => {});
  for (let seed = FIRST_SEED; seed < FIRST_SEED + RUNS; seed++) {
    const { position, row } = await spendEvening(seed);
    // Up to a minute of progress may be unsaved.
    const isKnown =
      Math.abs((row?.currentTime ?? 0) - position) < 75 && (row?.progress === 100) === (position === FILM_S);
    expect({ seed, isKnown }).toEqual({ seed, isKnown: true });
  }
}, 600_000);
