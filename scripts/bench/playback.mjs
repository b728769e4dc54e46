import { execFileSync } from 'node:child_process';
import { tsImport } from 'tsx/esm/api';
import { timeToFirstFrame } from './film.mjs';
import { median } from './shared/steps.mjs';

const RUNS = 7;
const FILMS = 30;
const SETTLE_MS = 10_000;
/** Long enough that the garbage collection after a film's start doesn't dominate the result. */
const WATCH_MS = 40_000;
/** The app chooses one of its two player engines by the file name. */
const FILES = { exo: 'Film.720p.WEB-DL.mp4', mpv: 'Film.720p.TrueHD.mp4' };

/** Runs in the page. Measures the time from the next press to the first frame of the film that it opens. */
function timeNextPress() {
  window.timed = new Promise((resolve) => {
    const onPress = async ({ timeStamp }) => {
      const video = await new Promise((found) => {
        const observer = new MutationObserver(() => {
          if (!document.querySelector('video')) return;
          observer.disconnect();
          found(document.querySelector('video'));
        });
        observer.observe(document.body, { subtree: true, childList: true });
      });
      video.requestVideoFrameCallback(() => resolve(performance.now() - timeStamp));
    };
    document.addEventListener('pointerup', onPress, { once: true, capture: true });
  });
}

/** Runs in the page. Counts DOM changes on the screens hidden by the player. */
function watchHiddenScreens() {
  const seen = { changes: 0 };
  const options = { subtree: true, childList: true, attributes: true, characterData: true };
  const screens = document.querySelectorAll('[inert]');
  if (screens.length === 0) throw new Error('No covered screen was found');
  const observer = new MutationObserver((changes) => {
    seen.changes += changes.length;
  });
  for (const screen of screens) observer.observe(screen, options);
  return seen;
}

/** Number of running ffmpeg and ffprobe processes. Counts only those that this benchmark has started. */
function ffmpegCount() {
  const rows = execFileSync('ps', ['-eo', 'pid=,ppid=,comm='], { encoding: 'utf8' }).trim().split('\n');
  const processes = rows.map((row) => row.trim().split(/\s+/));
  const parents = new Map(processes.map(([id, parent]) => [id, parent]));
  const isOwn = (id) => id === String(process.pid) || (parents.has(id) && isOwn(parents.get(id)));
  return processes.filter(([id, , name]) => /^ff(mpeg|probe)/.test(name) && isOwn(id)).length;
}

export default async ({ app, backend, browser }) => {
  const { startFilmHost } = await tsImport('../../tests/hosts/filmHost.ts', import.meta.url);
  const { backendClient } = await tsImport('../../tests/backend.ts', import.meta.url);
  const { signIn } = await tsImport('../../tests/pages/enter.ts', import.meta.url);
  const host = await startFilmHost('1280x720');
  host.state.files = Object.values(FILES);
  const account = await backendClient(backend).createAccount();
  await account.request('PUT', '/sync/addons', { addons: [host.addon], clientUpdatedAt: new Date().toISOString() });
  const context = await browser.newContext({ viewport: { width: 915, height: 412 }, baseURL: app });
  const page = await context.newPage();
  const session = await context.newCDPSession(page);
  // Measures CPU time: in elapsed time, a thread that waits for a free core would count as busy.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const metrics = async () =>
    Object.fromEntries((await session.send('Performance.getMetrics')).metrics.map(({ name, value }) => [name, value]));

  async function open(engine) {
    await page.evaluate(timeNextPress);
    await page
      .getByTestId('source-row')
      .filter({ hasText: engine === 'mpv' ? 'TrueHD' : FILES.exo })
      .click();
    return page.evaluate(() => window.timed);
  }
  async function leave() {
    await page.keyboard.press('Escape');
    await page.locator('video').waitFor({ state: 'detached' });
    // Waits until the list is idle.
    await page.waitForTimeout(500);
  }
  async function openAndLeave(engine) {
    const time = await open(engine);
    await leave();
    return time;
  }
  async function memory() {
    await page.waitForTimeout(2000);
    for (let run = 0; run < 3; run++) await session.send('HeapProfiler.collectGarbage');
    return metrics();
  }
  async function busyWhileSlowed() {
    await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
    const from = await metrics();
    await page.waitForTimeout(WATCH_MS);
    const to = await metrics();
    await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
    return ((to.TaskDuration - from.TaskDuration) * 1000) / (to.Timestamp - from.Timestamp);
  }

  try {
    await signIn(page, account);
    await page
      .getByRole('button', { name: /^The Last Lamplighter/ })
      .first()
      .click();
    await page.getByTestId('title-play-button').click();
    await page.getByTestId('source-row').first().waitFor();
    // Waits as long as a user takes to choose.
    await page.waitForTimeout(2000);
    const rows = [['Press on a source to the first picture, the first time', await openAndLeave('exo'), 'ms']];
    for (const engine of ['exo', 'mpv']) {
      const times = [];
      for (let run = 0; run < RUNS; run++) times.push(await openAndLeave(engine));
      const bare = await timeToFirstFrame(app, browser, engine, `${host.linkOf(FILES[engine])}&run`);
      rows.push([`  ${engine}: usually`, median(times), 'ms'], [`  ${engine}: the bare view`, bare, 'ms']);
    }

    const before = await memory();
    for (let film = 0; film < FILMS; film++) await openAndLeave(film % 2 ? 'mpv' : 'exo');
    const after = await memory();
    rows.push(
      [`${FILMS} films opened and left: ffmpeg still running`, ffmpegCount(), ''],
      ['  memory before', before.JSHeapUsedSize / 1024, 'KB'],
      ['  memory afterwards', after.JSHeapUsedSize / 1024, 'KB'],
      ['  more elements', after.Nodes - before.Nodes, ''],
      ['  more listeners', after.JSEventListeners - before.JSEventListeners, ''],
    );

    for (const engine of ['exo', 'mpv']) {
      await open(engine);
      // Waits until the controls are hidden and the buffer is full.
      await page.waitForTimeout(SETTLE_MS);
      const covered = await page.evaluateHandle(watchHiddenScreens);
      const busy = await busyWhileSlowed();
      rows.push(
        [`Playing in ${engine}, CPU slowed 4 times: logic thread busy`, busy, 'ms a second'],
        ['  changes on covered screens', await covered.evaluate(({ changes }) => changes), ''],
      );
      await leave();
    }
    await page.goto(host.linkOf(FILES.exo));
    await page.locator('video').evaluate((video) => {
      video.controls = false;
      return video.play();
    });
    await page.waitForTimeout(SETTLE_MS);
    rows.push(['  the browser alone, playing the same file', await busyWhileSlowed(), 'ms a second']);
    return rows;
  } finally {
    await context.close();
    await host.stop();
  }
};
