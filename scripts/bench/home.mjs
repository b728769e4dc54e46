import { measureScrollFrames } from './shared/measureScrollFrames.mjs';
import {
  addAddons,
  backendClient,
  described,
  enterAsGuest,
  median,
  sampleTitles,
  signIn,
  startHost,
  watchPartOf,
} from './shared/steps.mjs';

const RUNS = 5;
const ROWS = 20;
const TITLES = 40;
const SCROLL_MS = 3000;

/** ID of a sample title, so that there are images for it. */
const title = (at) => `tt99${at < 28 ? 10001 + at : 20001 + at - 28}`;

function startAddon() {
  const catalogs = Array.from({ length: ROWS }, (_, at) => ({ type: 'movie', id: `c${at}`, name: `Films ${at}` }));
  const metas = Array.from({ length: TITLES }, (_, at) => ({
    id: title(at),
    type: 'movie',
    name: `Film ${at}`,
    releaseInfo: '2024',
    imdbRating: '7.1',
  }));
  return startHost(({ url }, response) => {
    const isManifest = url.endsWith('manifest.json');
    response.end(JSON.stringify(isManifest ? { id: 'bench.home', name: 'Bench', catalogs } : { metas }));
  });
}

const hasPictures = () => [...document.images].filter((picture) => picture.naturalWidth > 0).length >= 4;

/** Number of buttons, including cards, that change when another device saves a playback position. */
async function drawnBySave(page, world) {
  const account = await backendClient(world.backend).createAccount();
  const titles = await sampleTitles(world, 'Neon Harbor', 'Static Bloom', 'Small Hours', 'Harbour Lights');
  for (const title of titles) await watchPartOf(account, title);
  await signIn(page, account);
  await described(page, /35m left/, 'Harbour Lights').waitFor();
  // Waits for all images.
  await page.waitForTimeout(SCROLL_MS);
  const drawn = await page.evaluateHandle(() => {
    const buttons = new Set();
    const see = ({ target }) => buttons.add(target.parentElement.closest('[role=button]') ?? target);
    const options = { subtree: true, childList: true, attributes: true, characterData: true };
    new MutationObserver((changes) => changes.forEach(see)).observe(document.body, options);
    return buttons;
  });
  await watchPartOf(account, titles.at(-1), 660);
  await described(page, /34m left/, 'Harbour Lights').waitFor();
  await page.waitForTimeout(SCROLL_MS);
  return drawn.evaluate((buttons) => buttons.size);
}

/** Measures Home with twenty rows of forty titles, with the CPU slowed down four times. */
export default async ({ app, backend, samples, browser }) => {
  const phone = { baseURL: app, viewport: { width: 412, height: 915 } };
  const addon = await startAddon();
  const context = await browser.newContext(phone);
  const page = await context.newPage();
  await enterAsGuest(page);
  await addAddons(page, `${addon.address}/manifest.json`);

  const session = await context.newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  const firstRows = [];
  for (let run = 0; run < RUNS; run++) {
    const began = performance.now();
    await page.goto(app);
    await page.waitForFunction(hasPictures);
    firstRows.push(performance.now() - began);
  }
  // Waits until the splash screen is gone and the first images are loaded.
  await page.waitForTimeout(SCROLL_MS);
  const along = await page.evaluate(measureScrollFrames, ['scrollLeft', SCROLL_MS]);
  const down = await page.evaluate(measureScrollFrames, ['scrollTop', SCROLL_MS]);
  await session.send('Performance.enable');
  await session.send('HeapProfiler.collectGarbage');
  const { metrics } = await session.send('Performance.getMetrics');
  const elements = await page.evaluate(() => document.querySelectorAll('*').length);
  await context.close();
  addon.stop();
  const other = await browser.newPage(phone);
  const drawn = await drawnBySave(other, { backend, samples });
  await other.close();
  return [
    ['Home, CPU slowed 4 times: first row with pictures', median(firstRows), 'ms'],
    ['  scrolling along a row: usual frame', along[along.length >> 1], 'ms'],
    ['  scrolling along a row: longest frame', along.at(-1), 'ms'],
    ['  scrolling down: usual frame', down[down.length >> 1], 'ms'],
    ['  scrolling down: longest frame', down.at(-1), 'ms'],
    ['  elements in the page afterwards', elements, ''],
    ['  memory afterwards', metrics.find(({ name }) => name === 'JSHeapUsedSize').value / 2 ** 20, 'MB'],
    ['  buttons drawn anew by a saved position', drawn, ''],
  ];
};
