import { scrollFrames } from '../scrollFrames.mjs';

const SCROLL_MS = 3000;

/** Twenty rows of forty titles, with a CPU four times slower. */
export default async ({ app, browser }) => {
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  const began = performance.now();
  await page.goto(`${app}/dev.html?page=rows`);
  await page.waitForFunction(() => [...document.images].filter((picture) => picture.naturalWidth > 0).length >= 3);
  const firstRow = performance.now() - began;
  const along = await page.evaluate(scrollFrames, ['scrollLeft', SCROLL_MS]);
  const down = await page.evaluate(scrollFrames, ['scrollTop', SCROLL_MS]);
  const elements = await page.evaluate(() => document.querySelectorAll('*').length);
  await page.close();
  return [
    ['Rows of titles, CPU slowed 4 times: first row with pictures', firstRow, 'ms'],
    ['  scrolling along a row: usual frame', along[along.length >> 1], 'ms'],
    ['  scrolling along a row: longest frame', along.at(-1), 'ms'],
    ['  scrolling down: usual frame', down[down.length >> 1], 'ms'],
    ['  scrolling down: longest frame', down.at(-1), 'ms'],
    ['  elements in the page afterwards', elements, ''],
  ];
};
