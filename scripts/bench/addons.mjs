import { bundleScript } from './shared/bundleScript.mjs';
import { accountWithAddons, median, signIn, startHost } from './shared/steps.mjs';

const ADDONS = 10;
const CATALOGS = 20;
const HITS = 2000;
const RUNS = 5;

/** Add-ons that respond at once, so that only the app's own time is measured. */
function startAddons(onCatalog) {
  return startHost(({ url }, response) => {
    const [, number, resource, , id] = url.split('/');
    if (resource === 'catalog') onCatalog();
    const catalogs = Array.from({ length: CATALOGS }, (_, at) => ({
      type: 'movie',
      id: `c${at}`,
      name: `Films ${at}`,
    }));
    const metas = Array.from({ length: 50 }, (_, at) => ({
      id: `${number}:${id}:${at}`,
      type: 'movie',
      name: `Film ${at}`,
    }));
    response.end(
      JSON.stringify(resource === 'manifest.json' ? { id: `bench.${number}`, name: number, catalogs } : { metas }),
    );
  });
}

/**
 * Runs in the page. The hits are those of a broad search: many partial matches, and every third film in several
 * catalogues.
 */
function rankingTime(hits) {
  const words = ['The', 'Matrix', 'Last', 'Amélie', '&', 'Night', 'Reloaded', 'Office'];
  const lists = Array.from({ length: 20 }, (_, list) =>
    Array.from({ length: hits / 20 }, (_, at) => ({
      id: `tt${at % 3 === 0 ? at : list * 1000 + at}`,
      name: [0, 1, 2].map((step) => words[(at * (step + 1) + list) % words.length]).join(' '),
    })),
  );
  const began = performance.now();
  globalThis.ranking.rankSearchResults('the matrix', lists);
  return performance.now() - began;
}

/**
 * Measures how fast Home loads the rows of 200 catalogues while it renders the first ones, and how long ranking 2,000
 * search hits takes.
 */
export default async ({ app, backend, browser }) => {
  let onCatalog = () => {};
  const host = await startAddons(() => onCatalog());
  const links = Array.from({ length: ADDONS }, (_, at) => `${host.address}/${at}/manifest.json`);
  const page = await browser.newPage({ baseURL: app, viewport: { width: 412, height: 915 } });
  await page.addScriptTag({ content: await bundleScript('src/addons/catalogs/searchRanking.ts', 'ranking') });
  const rankings = [];
  for (let run = 0; run < RUNS; run++) rankings.push(await page.evaluate(rankingTime, HITS));

  async function rowsPerSecond(openHome) {
    const times = [];
    const allAsked = new Promise((resolve) => {
      onCatalog = () => times.push(performance.now()) === ADDONS * CATALOGS && resolve();
    });
    await Promise.all([openHome(), allAsked]);
    return (times.length * 1000) / (times.at(-1) - times[0]);
  }
  const account = await accountWithAddons(backend, links);
  const perSecond = [await rowsPerSecond(() => signIn(page, account))];
  while (perSecond.length < RUNS) perSecond.push(await rowsPerSecond(() => page.goto(app)));
  await page.close();
  host.stop();
  return [
    ['Rows of 200 catalogues loaded by Home', median(perSecond), 'rows/s'],
    ['Ranking 2,000 search hits', median(rankings), 'ms'],
  ];
};
