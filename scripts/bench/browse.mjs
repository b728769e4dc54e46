import { scrollFrames } from '../scrollFrames.mjs';

const SCROLL_MS = 3000;

/** From the next press until the frame after a row's cards are there. */
const timeToRow = () =>
  new Promise((resolve) => {
    const look = (began) => {
      const isThere = document.querySelector('[role=group][aria-label="Plan to watch"] [role=button]');
      requestAnimationFrame(() => (isThere ? resolve(performance.now() - began) : look(began)));
    };
    addEventListener('click', ({ timeStamp }) => look(timeStamp), { capture: true, once: true });
  });

/** From each key until the frame that shows it has been drawn. */
function watchKeys() {
  const times = [];
  const drawn = (since) => requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - since)));
  addEventListener('keydown', ({ timeStamp }) => drawn(timeStamp), true);
  return times;
}

/** The Library tab with 5,000 titles and 500 rows of history, its grid, and typing in Search, with a CPU four times slower. */
export default async ({ app, browser }) => {
  const context = await browser.newContext({ viewport: { width: 412, height: 915 } });
  const page = await context.newPage();
  const press = (name) => page.getByRole('button', { name }).click();
  const openTab = (name) => page.getByRole('tab', { name }).click();
  await page.goto(`${app}/dev.html?page=libraryBench`);
  await press('Continue without account');
  await page.getByRole('heading', { name: 'Guest' }).waitFor();
  await page.goto(app);
  await page.getByRole('heading', { name: 'Popular Movies' }).waitFor();
  // Until Home's pictures stand.
  await page.waitForTimeout(SCROLL_MS);
  const session = await context.newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });

  // By its place: looking for a role in the page would be measured along.
  const tab = await page.getByRole('tab', { name: 'Library' }).boundingBox();
  const measured = page.evaluate(timeToRow);
  await page.mouse.click(tab.x + tab.width / 2, tab.y + tab.height / 2);
  const firstRow = await measured;

  await press('View all Plan to watch');
  await page.getByRole('combobox', { name: 'Default' }).waitFor();
  await page.waitForTimeout(SCROLL_MS);
  const frames = await page.evaluate(scrollFrames, ['scrollTop', SCROLL_MS]);
  const elements = await page.evaluate(() => document.querySelectorAll('*').length);
  await press('Go back');

  await openTab('Discover');
  await press('Search movies');
  await page.waitForTimeout(SCROLL_MS);
  const watched = await page.evaluateHandle(watchKeys);
  // Each pause starts a search, whose answers meet the next key.
  for (const key of [...'the la', ...Array(4).fill('Backspace'), ...'e s']) {
    await page.keyboard.press(key);
    await page.waitForTimeout(480);
  }
  const keys = (await watched.jsonValue()).sort((a, b) => a - b);
  await context.close();
  return [
    ['Library tab, 5,000 titles, CPU slowed 4 times: first row', firstRow, 'ms'],
    ['  grid of 4,500 titles: usual frame', frames[frames.length >> 1], 'ms'],
    ['  grid of 4,500 titles: longest frame', frames.at(-1), 'ms'],
    ['  elements in the page afterwards', elements, ''],
    ['Search, CPU slowed 4 times: usual key', keys[keys.length >> 1], 'ms'],
    ['  slowest key', keys.at(-1), 'ms'],
  ];
};
