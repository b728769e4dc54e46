import { buildPage } from '../build.mjs';
import { startServices } from '../services.mjs';

const SECONDS = 5;

/** What falling snow costs the logic thread while nothing else happens, beyond what the same page costs without it. */
export default async ({ dist, browser }) => {
  const env = { KINZO_DIST: `${dist}-dev`, KINZO_HOME: `${dist}-home`, KINZO_TEST: '1' };
  process.env.KINZO_DEV_PAGES = '1';
  await buildPage(env.KINZO_DIST);
  delete process.env.KINZO_DEV_PAGES;
  const kinzo = await startServices({ anyPort: true, env });
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');

  const busyMs = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration').value;
  };
  const costOf = async (topic) => {
    await page.goto(`${kinzo.app}/dev.html?page=gallery&theme=winter&topic=${topic}`);
    await page.getByRole('heading').first().waitFor();
    await page.waitForTimeout(2000);
    const before = await busyMs();
    await page.waitForTimeout(1000 * SECONDS);
    return (await busyMs()) - before;
  };

  const cost = (await costOf('winter')) - (await costOf('themes'));
  await page.close();
  await kinzo.stop();
  return [['Snow at rest, of each second', cost / SECONDS, 'ms']];
};
