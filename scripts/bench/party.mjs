import { setTimeout as sleep } from 'node:timers/promises';
import { register } from 'tsx/esm/api';

register();
const { expectAllPlaying, chooseSecondEngine, measureDriftMs, startParty } = await import(
  '../../tests/pages/partyPlayers.ts'
);
const { videoState, offerSources, pressControl } = await import('../../tests/pages/playerPage.ts');
const { gatherPeople } = await import('../../tests/twoPeople.ts');

const DELAY_MS = 200;

/**
 * Measures how far apart the playback positions of two people in a watch party are. They use different player engines,
 * both have 200 ms latency to the backend, and one of their clocks is a minute ahead.
 */
export default async (world) => {
  const people = await gatherPeople(world.browser, world, { KINZO_DIST: world.dist });
  try {
    await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
    const viewport = { width: 915, height: 412 };
    const [host, guest] = await Promise.all([
      people.arrive('anna', { viewport, delayMs: DELAY_MS }),
      people.arrive('ben', {
        viewport,
        delayMs: DELAY_MS,
        clockAheadMs: 60_000,
      }),
    ]);
    await chooseSecondEngine(guest);
    await startParty(host, guest, 'The Quiet Machine');
    await host.page.getByText('Starting together…').waitFor();

    /** Measures the distance as soon as both players have passed `second`, before the app corrects it. */
    async function distanceFrom(second) {
      while ((await videoState(guest.page)).time < second + 0.5) await sleep(50);
      await expectAllPlaying(host, guest);
      return measureDriftMs(host, guest);
    }
    const atStart = await distanceFrom(0);
    const afterSeeks = [];
    for (let seek = 0; seek < 3; seek++) {
      await sleep(3000);
      await pressControl(host.page, /30/);
      afterSeeks.push(await distanceFrom((await videoState(host.page)).time + 0.5));
    }
    return [
      ['Party: distance of two players at the start (limit 250)', atStart, 'ms'],
      ['Party: distance after a seek, the worst of three (limit 250)', Math.max(...afterSeeks), 'ms'],
    ];
  } finally {
    await people.close();
  }
};
