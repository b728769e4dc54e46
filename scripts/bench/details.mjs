/*
 * Times how long a series page takes to show Play and its first episode, and how smoothly it
 * scrolls. Planned sample responses put short and long series into Home's first row. Each one is
 * opened by a click inside the page, where the time is taken frame by frame. The last series stays
 * open for two scroll measurements, before and after all its rows are rendered. At the end the
 * samples are reset, which removes the planned responses.
 */
import { measureScrollFrames } from './shared/measureScrollFrames.mjs';
import { median, planSample, resetSamples } from './shared/steps.mjs';

const RUNS = 5;
const SCROLL_MS = 3000;
/**
 * The longest must come last: its page is the one left open for scrolling, and the loop that
 * renders all rows waits for this count.
 */
const LENGTHS = [10, 1200];

/** Each title is opened only once, since it would be cached the second time. */
const titles = Array.from({ length: RUNS + 1 }, (_, run) =>
  LENGTHS.map((length) => ({
    id: `tt88${run}${String(length).padStart(4, '0')}`,
    name: `Series ${run}-${length}`,
    length,
  })),
).flat();

/** Puts the titles into Home's first row, and their details into the sample add-on. */
async function offerTitles(samples) {
  const metaOf = ({ id, name, length }) => ({
    ...{ id, name, type: 'series', year: '2020', description: 'A long story. '.repeat(20) },
    background: `${samples}/artwork/background/large/tt9920001/img`,
    videos: Array.from({ length }, (_, at) => ({
      ...{ id: `${id}:1:${at + 1}`, season: 1, episode: at + 1, name: `Chapter ${at + 1}` },
      ...{ released: '2020-01-01T00:00:00.000Z', overview: 'Something happens. '.repeat(8) },
      thumbnail: `${samples}/episode-art/tt9920001/${at}/w780.jpg`,
    })),
  });
  const metas = titles.map(({ id, name }) => ({ id, name, type: 'series' }));
  await planSample({ samples }, { path: '/cinemeta/catalog/movie/top', body: { metas }, times: 100 });
  // Plans match by the start of a path. The ids are equally long, such as tt8820010 for run 2 with
  // 10 episodes, so none can take another's response.
  for (const title of titles) {
    await planSample({ samples }, { path: `/cinemeta/meta/series/${title.id}`, body: { meta: metaOf(title) } });
  }
}

/** Runs in the page. Clicks the card, and returns how long Play and the first episode took to render. */
function timeOpening(card) {
  return new Promise((resolve) => {
    const began = performance.now();
    let play;
    card.click();
    requestAnimationFrame(function look() {
      // Keeps the time of the first frame that has the button. This check comes before the one for
      // episodes, so that Play also has a time when both appear in the same frame.
      if (document.querySelector('[data-testid=title-play-button]')) play ??= performance.now() - began;
      if (document.querySelector('[aria-description$="watched options"]'))
        resolve({ play, episodes: performance.now() - began });
      else requestAnimationFrame(look);
    });
  });
}

/** Measures the title pages of a short and a very long series, with the CPU slowed down four times. */
export default async ({ app, samples, browser }) => {
  await offerTitles(samples);
  const context = await browser.newContext({ viewport: { width: 412, height: 915 } });
  const page = await context.newPage();
  const button = (name) => page.getByRole('button', { name, exact: true });
  await page.goto(app);
  await button('Continue without account').click();
  await page.getByRole('heading', { name: 'Popular Movies' }).waitFor();
  const session = await context.newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });

  const times = [];
  for (const title of titles) {
    const card = button(new RegExp(`^${title.name}\\b`)).first();
    await card.focus();
    // Waits until Home is idle.
    await page.waitForTimeout(1000);
    times.push({ ...title, ...(await card.evaluate(timeOpening)) });
    if (title !== titles.at(-1)) await button('Go back').click();
  }
  const frames = await page.evaluate(measureScrollFrames, ['scrollTop', SCROLL_MS]);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  const rows = page.locator('[aria-description$="watched options"]');
  // Bringing the last row into view makes the page add more. This relies on rendered rows staying
  // in the DOM, as otherwise the count would never reach 1,200. The CPU runs at full speed
  // meanwhile, since this part isn't measured.
  while ((await rows.count()) < LENGTHS.at(-1)) {
    await rows.last().evaluate((row) => row.scrollIntoView());
    await page.waitForTimeout(100);
  }
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  const framesOfAll = await page.evaluate(measureScrollFrames, ['scrollTop', SCROLL_MS]);
  await context.close();
  await resetSamples({ samples });

  // Leaves out the first run, a short and a long series, because it includes the work of a first
  // opening. Five times remain for each length.
  const later = times.slice(LENGTHS.length);
  const usual = (what, length) => median(later.filter((time) => time.length === length).map((time) => time[what]));
  return [
    ['Title page, CPU slowed 4 times: press to Play, first of a start', times[0].play, 'ms'],
    ...LENGTHS.flatMap((length) => [
      [`  ${length} episodes: press to Play`, usual('play', length), 'ms'],
      [`  ${length} episodes: press to the episodes`, usual('episodes', length), 'ms'],
    ]),
    ['  1200 episodes, scrolling: usual frame', median(frames), 'ms'],
    ['  1200 episodes, scrolling: longest frame', frames.at(-1), 'ms'],
    ['  with all 1200 rows drawn: usual frame', median(framesOfAll), 'ms'],
  ];
};
