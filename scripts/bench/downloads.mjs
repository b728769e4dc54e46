/*
 * Counts the components that React renders again on the Downloads screen while two downloads
 * progress. Forty failed records are written to the device's store, so that the screen has a full
 * list without downloading anything. Two of them are then retried against an add-on that sends its
 * film slowly. A hook, installed before the app's scripts run, notes the download key for each
 * render, which separates renders inside rows from the rest.
 */
import { addAddons, enterAsGuest, openSettings, press, startHost } from './shared/steps.mjs';

const TITLES = 40;
const RUNNING = ['Film 0', 'Film 1'];
const WATCH_MS = 6000;

/** An add-on with a single source, whose download is slow and never ends. */
function startAddon() {
  return startHost(({ url, headers }, response) => {
    if (url.endsWith('manifest.json')) {
      response.end(JSON.stringify({ id: 'bench.downloads', name: 'Bench', resources: ['stream'], types: ['movie'] }));
    } else if (url.startsWith('/stream/')) {
      response.end(JSON.stringify({ streams: [{ name: 'Slow', url: `http://${headers.host}/film.mp4` }] }));
    } else {
      // At 100,000 bytes every 100 ms, the declared 100 MB would take about 100 seconds, far
      // longer than both waits of 6 seconds.
      response.writeHead(200, { 'content-length': 100e6 });
      const sending = setInterval(() => response.write(Buffer.alloc(100_000)), 100);
      response.on('close', () => clearInterval(sending));
    }
  });
}

/**
 * Index 0 gives tt9910001 and "Film 0", so the titles in RUNNING are the first two records.
 */
const failedRecord = (_, at) => {
  const imdbId = `tt99${10001 + at}`;
  const source = { streamName: 'Slow', filePath: `file:///downloads/${imdbId}.mp4`, status: 'failed', updatedAt: '' };
  return { key: `${imdbId}::`, imdbId, type: 'movie', title: `Film ${at}`, ...source };
};

/** Records renders through React's DevTools hook, since a render without any change leaves no trace in the DOM. */
function countRenders() {
  const COMPONENTS = [0, 1, 11, 15];
  const DID_WORK = 1;
  globalThis.renders = [];
  function visit(fiber, row) {
    const key = fiber.memoizedProps?.downloadKey ?? row;
    if (COMPONENTS.includes(fiber.tag) && fiber.flags & DID_WORK) globalThis.renders.push(key);
    // An unchanged child means that React skipped this subtree. Its flags are left from an earlier
    // commit and would be counted again.
    if (fiber.child === fiber.alternate?.child) return;
    for (let child = fiber.child; child; child = child.sibling) visit(child, key);
  }
  const onCommitFiberRoot = (_renderer, { current }) => visit(current, '');
  globalThis.__REACT_DEVTOOLS_GLOBAL_HOOK__ = { supportsFiber: true, inject: () => 1, onCommitFiberRoot };
}

/** Counts the renders of the Downloads screen with forty titles, while two of them are downloading. */
export default async ({ app, browser }) => {
  const addon = await startAddon();
  const page = await browser.newPage({ baseURL: app, viewport: { width: 412, height: 915 } });
  await page.addInitScript(countRenders);
  await enterAsGuest(page);
  await addAddons(page, `${addon.address}/manifest.json`);
  await page.goto(`${app}/dev.html?page=device`);
  await page.getByRole('heading', { name: 'Device' }).waitFor();
  const records = JSON.stringify(Array.from({ length: TITLES }, failedRecord));
  await page.evaluate((text) => globalThis.device.keyValueStore.set('downloads_guest', text), records);
  await page.getByText('downloads_guest').waitFor();
  await page.goto(app);
  await openSettings(page, 'Downloads', 'Manage downloads');
  for (const title of RUNNING) await press(page, `Retry ${title}`);
  // The second match appears only once both downloads show their remaining time.
  await page
    .getByText(/ left$/)
    .nth(1)
    .waitFor();
  // Waits for all images.
  await page.waitForTimeout(WATCH_MS);

  // Drops the renders from loading and from starting the downloads.
  await page.evaluate(() => globalThis.renders.splice(0));
  await page.waitForTimeout(WATCH_MS);
  const renders = await page.evaluate(() => globalThis.renders);
  for (const title of RUNNING) await press(page, `Pause ${title}`);
  await page.close();
  addon.stop();
  // Renders outside the rows have no key. Two renders in one row, one in another and one elsewhere
  // give 2 rows, 3 inside and 1 outside.
  const inRows = renders.filter(Boolean);
  return [
    [`Downloads, two of ${TITLES} running for ${WATCH_MS / 1000} s: rows drawn anew`, new Set(inRows).size, ''],
    ['  components run inside those rows', inRows.length, ''],
    ['  components run anywhere else', renders.length - inRows.length, ''],
  ];
};
