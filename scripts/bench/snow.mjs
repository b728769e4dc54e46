import { measureScrollFrames } from './shared/measureScrollFrames.mjs';
import { backendClient, signIn } from './shared/steps.mjs';

const SECONDS = 5;

/** Frame times of Home while it scrolls. `season` is the backend's winter season, during which snow falls, or null. */
async function homeFrames({ app, backend, browser }, season) {
  const client = backendClient(backend);
  await client.setAppInfo({ season });
  const context = await browser.newContext({ baseURL: app, viewport: { width: 412, height: 915 } });
  const page = await context.newPage();
  await signIn(page, await client.createAccount());
  await page.waitForTimeout(1000 * SECONDS);
  const frames = await page.evaluate(measureScrollFrames, ['scrollTop', 1000 * SECONDS]);
  await context.close();
  return frames;
}

/**
 * Measures the main thread's work for falling snow on an idle page, compared to a page without snow, and the frame
 * times of Home with and without snow.
 */
export default async (world) => {
  const { app, browser } = world;
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');

  const busyMs = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration').value;
  };
  const costOf = async (topic) => {
    await page.goto(`${app}/dev.html?page=gallery&theme=winter&topic=${topic}`);
    await page.getByRole('heading').first().waitFor();
    await page.waitForTimeout(2000);
    const before = await busyMs();
    await page.waitForTimeout(1000 * SECONDS);
    return (await busyMs()) - before;
  };

  const cost = (await costOf('winter')) - (await costOf('themes'));
  await page.close();
  const without = await homeFrames(world, null);
  const today = new Date().toISOString().slice(0, 10);
  const withSnow = await homeFrames(world, { id: 'winter-bench', start: today, end: '2999-01-01' });
  return [
    ['Snow at rest, of each second', cost / SECONDS, 'ms'],
    ['Scrolling Home without snow: usual frame', without[without.length >> 1], 'ms'],
    ['Scrolling Home with snow: usual frame', withSnow[withSnow.length >> 1], 'ms'],
  ];
};
