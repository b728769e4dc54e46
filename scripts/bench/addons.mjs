import { createServer } from 'node:http';

const ADDONS = 10;
const CATALOGS = 20;
const RUNS = 5;

/** Strangers' add-ons that answer at once, so that the time is the app's own. */
async function startAddons() {
  const server = createServer(({ url }, answer) => {
    const [, number, resource, , id] = url.split('/');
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
    answer.end(
      JSON.stringify(resource === 'manifest.json' ? { id: `bench.${number}`, name: number, catalogs } : { metas }),
    );
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server;
}

const median = (numbers) => numbers.sort((a, b) => a - b)[numbers.length >> 1];

/** How fast the rows of 200 catalogues are ready, and how long 2,000 search hits take to rank. */
export default async ({ app, browser }) => {
  const server = await startAddons();
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  const press = (name) => page.getByRole('button', { name, exact: true }).click();
  const numbersIn = async (pattern) => {
    const line = page.getByRole('listitem').filter({ hasText: pattern }).last();
    return pattern
      .exec(await line.textContent())
      .slice(1)
      .map(Number);
  };
  await page.goto(`${app}/dev.html?page=addons`);
  const links = Array.from(
    { length: ADDONS },
    (_, at) => `http://127.0.0.1:${server.address().port}/${at}/manifest.json`,
  );
  await page.getByRole('textbox', { name: 'Text' }).fill(links.join('\n'));
  await press('Install');
  await page
    .getByText('is installed')
    .nth(ADDONS - 1)
    .waitFor();
  const perSecond = [];
  const rankings = [];
  for (let run = 0; run < RUNS; run++) {
    await press('Load rows');
    const [rows, ms] = await numbersIn(/^(\d+) rows after (\d+) ms/);
    perSecond.push((rows * 1000) / ms);
    await press('Rank');
    rankings.push((await numbersIn(/ranked in ([\d.]+) ms/))[0]);
  }
  await page.close();
  server.close();
  server.closeAllConnections();
  return [
    ['Rows of 200 catalogues ready', median(perSecond), 'rows/s'],
    ['Ranking 2,000 search hits', median(rankings), 'ms'],
  ];
};
