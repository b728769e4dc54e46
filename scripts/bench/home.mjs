import { createServer } from 'node:http';
import { scrollFrames } from '../scrollFrames.mjs';

const ROWS = 20;
const TITLES = 40;
const SCROLL_MS = 3000;

/** The samples' titles: their ids lead to pictures. */
const title = (at) => `tt99${at < 28 ? 10001 + at : 20001 + at - 28}`;

async function startAddon() {
  const catalogs = Array.from({ length: ROWS }, (_, at) => ({ type: 'movie', id: `c${at}`, name: `Films ${at}` }));
  const metas = Array.from({ length: TITLES }, (_, at) => ({
    id: title(at),
    type: 'movie',
    name: `Film ${at}`,
    releaseInfo: '2024',
    imdbRating: '7.1',
  }));
  const server = createServer(({ url }, answer) => {
    const isManifest = url.endsWith('manifest.json');
    answer.end(JSON.stringify(isManifest ? { id: 'bench.home', name: 'Bench', catalogs } : { metas }));
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server;
}

const hasPictures = () => [...document.images].filter((picture) => picture.naturalWidth > 0).length >= 4;

/** How many buttons, cards among them, are drawn anew when the player saves a position. */
async function drawnBySave(context, app) {
  const page = await context.newPage();
  const press = (name) => page.getByRole('button', { name, exact: true }).click();
  await page.goto(`${app}/dev.html?page=home`);
  await press('Watch some');
  await press('Watch on');
  // Until every picture stands.
  await page.waitForTimeout(SCROLL_MS);
  const drawn = await page.evaluateHandle(() => {
    const buttons = new Set();
    const see = ({ target }) => buttons.add(target.parentElement.closest('[role=button]') ?? target);
    const options = { subtree: true, childList: true, attributes: true, characterData: true };
    new MutationObserver((changes) => changes.forEach(see)).observe(document.body, options);
    return buttons;
  });
  await press('Watch on');
  await page.waitForTimeout(SCROLL_MS);
  return drawn.evaluate((buttons) => buttons.size);
}

/** Home with twenty rows of forty titles, with a CPU four times slower. */
export default async ({ app, browser }) => {
  const addon = await startAddon();
  const context = await browser.newContext({ viewport: { width: 412, height: 915 } });
  const page = await context.newPage();
  const press = (name) => page.getByRole('button', { name, exact: true }).click();
  await page.goto(`${app}/dev.html?page=addons`);
  await page.getByRole('textbox', { name: 'Text' }).fill(`http://127.0.0.1:${addon.address().port}/manifest.json`);
  await press('Install');
  await page.getByText('is installed').waitFor();
  await page.goto(app);
  await press('Continue without account');
  await page.getByRole('tablist').waitFor();

  const session = await context.newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  const began = performance.now();
  await page.goto(app);
  await page.waitForFunction(hasPictures);
  const firstRow = performance.now() - began;
  // Until the brand has left and the first pictures stand.
  await page.waitForTimeout(SCROLL_MS);
  const along = await page.evaluate(scrollFrames, ['scrollLeft', SCROLL_MS]);
  const down = await page.evaluate(scrollFrames, ['scrollTop', SCROLL_MS]);
  await session.send('Performance.enable');
  await session.send('HeapProfiler.collectGarbage');
  const { metrics } = await session.send('Performance.getMetrics');
  const elements = await page.evaluate(() => document.querySelectorAll('*').length);
  await page.close();
  const drawn = await drawnBySave(context, app);
  await context.close();
  addon.close();
  addon.closeAllConnections();
  return [
    ['Home, CPU slowed 4 times: first row with pictures', firstRow, 'ms'],
    ['  scrolling along a row: usual frame', along[along.length >> 1], 'ms'],
    ['  scrolling along a row: longest frame', along.at(-1), 'ms'],
    ['  scrolling down: usual frame', down[down.length >> 1], 'ms'],
    ['  scrolling down: longest frame', down.at(-1), 'ms'],
    ['  elements in the page afterwards', elements, ''],
    ['  memory afterwards', metrics.find(({ name }) => name === 'JSHeapUsedSize').value / 2 ** 20, 'MB'],
    ['  buttons drawn anew by a saved position', drawn, ''],
  ];
};
