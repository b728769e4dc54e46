import { measureScrollFrames } from './shared/measureScrollFrames.mjs';

const SLOWDOWN = 4;
const REST_MS = 3000;
const FRAMES = 180;
const TIMEOUT_MS = 180_000;

// The next three functions run in the page. They measure each interval by the clock, and also mark it in the trace.

/** Measures the time from the next click until a row's cards are rendered. */
function watchFirstRow() {
  const times = [];
  const look = (began) => {
    if (!document.querySelector('[role=group][aria-label="Plan to watch"] [role=button]'))
      return requestAnimationFrame(() => look(began));
    setTimeout(() => {
      console.timeStamp('end');
      times.push(performance.now() - began);
    });
  };
  const begin = ({ timeStamp }) => {
    console.timeStamp('begin');
    requestAnimationFrame(() => look(timeStamp));
  };
  addEventListener('click', begin, { capture: true, once: true });
  return times;
}

/** Measures the time from each key press until its frame is rendered. */
function watchKeys() {
  const times = [];
  const begin = ({ timeStamp }) => {
    console.timeStamp('begin');
    const end = () => {
      console.timeStamp('end');
      times.push(performance.now() - timeStamp);
    };
    requestAnimationFrame(() => scheduler.postTask(end, { priority: 'user-blocking' }));
  };
  addEventListener('keydown', begin, true);
  return times;
}

/** Scrolls by a fixed distance per frame, so that a slow frame doesn't make the next step longer. */
async function scrollByFrames(count) {
  const grid = [...document.querySelectorAll('div')].findLast(
    (list) => list.scrollHeight > 100_000 && /auto|scroll/.test(getComputedStyle(list).overflowY),
  );
  for (let frame = 0; frame < count; frame++) {
    console.timeStamp('begin');
    grid.scrollTop += 25;
    await new Promise(requestAnimationFrame);
    console.timeStamp('end');
  }
}

const ascending = (times) => times.toSorted((a, b) => a - b);
const usual = (times) => ascending(times)[times.length >> 1];

/**
 * Measures the CPU time of the page's main thread during `run`. Unlike elapsed time, this doesn't include waiting for a
 * free core. The result is multiplied by `SLOWDOWN`, to simulate a slower CPU.
 */
async function workDuring(browser, page, run) {
  await browser.startTracing(page, { categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline'] });
  await run();
  const { traceEvents } = JSON.parse(await browser.stopTracing());
  const marksOf = (text) => traceEvents.filter(({ name, args }) => name === 'TimeStamp' && args.data.message === text);
  const [begins, ends] = [marksOf('begin'), marksOf('end')];
  const [{ pid, tid }] = begins;
  const tasks = traceEvents.filter((event) => event.name === 'RunTask' && event.pid === pid && event.tid === tid);
  const slowed = (microseconds) => (microseconds / 1000) * SLOWDOWN;
  return {
    spans: ends.map(({ tts }, index) => slowed(tts - begins[index].tts)),
    longestTask: slowed(Math.max(...tasks.map(({ tdur = 0 }) => tdur))),
  };
}

async function openHome(page, app) {
  await page.goto(app);
  await page.getByRole('heading', { name: 'Popular Movies' }).waitFor();
  // Waits for Home's images.
  await page.waitForTimeout(REST_MS);
  // The tab is clicked by its position later, since Playwright's search for the role would be measured too.
  const tab = await page.getByRole('tab', { name: 'Library' }).boundingBox();
  const press = (name) => page.getByRole('button', { name }).click();
  return {
    async openLibrary() {
      const times = await page.evaluateHandle(watchFirstRow);
      await page.mouse.click(tab.x + tab.width / 2, tab.y + tab.height / 2);
      await page.waitForFunction((seen) => seen.length > 0, times, { polling: 200 });
      return times.jsonValue();
    },
    async openGrid() {
      await press('View all Plan to watch');
      await page.getByRole('combobox', { name: 'Default' }).waitFor();
      await page.waitForTimeout(REST_MS);
    },
    async openSearch() {
      await press('Go back');
      await page.getByRole('tab', { name: 'Discover' }).click();
      await press('Search movies');
      await page.waitForTimeout(REST_MS);
    },
    async type() {
      const times = await page.evaluateHandle(watchKeys);
      // Each pause starts a search, whose results arrive around the next key press.
      for (const key of [...'the la', ...Array(4).fill('Backspace'), ...'e s']) {
        await page.keyboard.press(key);
        await page.waitForTimeout(480);
      }
      return times.jsonValue();
    },
  };
}

async function byThreadTime(browser, page, app) {
  const steps = await openHome(page, app);
  const library = await workDuring(browser, page, steps.openLibrary);
  await steps.openGrid();
  const grid = await workDuring(browser, page, () => page.evaluate(scrollByFrames, FRAMES));
  const elements = await page.evaluate(() => document.querySelectorAll('*').length);
  await steps.openSearch();
  const keys = await workDuring(browser, page, steps.type);
  return [
    ['Library tab, 5,000 titles, thread time times 4: first row', library.spans[0], 'ms'],
    ['  grid of 4,500 titles: usual frame', usual(grid.spans), 'ms'],
    ['  grid of 4,500 titles: longest frame', Math.max(...grid.spans), 'ms'],
    ['  elements in the page afterwards', elements, ''],
    ['  Search: usual key', usual(keys.spans), 'ms'],
    ['  Search: slowest key', Math.max(...keys.spans), 'ms'],
    ['  Search: longest task that a key could meet', keys.longestTask, 'ms'],
  ];
}

async function byClock(page, app) {
  const steps = await openHome(page, app);
  const session = await page.context().newCDPSession(page);
  // Slows the CPU only while measuring, since the steps in between would take minutes on a busy machine.
  const slowed = async (run) => {
    await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
    const times = await run();
    await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
    return times;
  };
  const [firstRow] = await slowed(steps.openLibrary);
  await steps.openGrid();
  const frames = await slowed(() => page.evaluate(measureScrollFrames, ['scrollTop', REST_MS]));
  await steps.openSearch();
  const keys = await slowed(steps.type);
  return [
    ['The same by the clock, CPU slowed 4 times: first row', firstRow, 'ms'],
    ['  grid: usual frame', usual(frames), 'ms'],
    ['  Search: usual key', usual(keys), 'ms'],
    ['  Search: slowest key', Math.max(...keys), 'ms'],
  ];
}

/** Measures the Library tab with 5,000 titles and 500 rows of history, its grid, and typing in Search. */
export default async ({ app, browser }) => {
  const context = await browser.newContext({ viewport: { width: 412, height: 915 } });
  context.setDefaultTimeout(TIMEOUT_MS);
  const page = await context.newPage();
  await page.goto(`${app}/dev.html?page=libraryBench`);
  await page.getByRole('button', { name: 'Continue without account' }).click();
  await page.getByRole('heading', { name: 'Guest' }).waitFor();
  const rows = [...(await byThreadTime(browser, page, app)), ...(await byClock(page, app))];
  await context.close();
  return rows;
};
