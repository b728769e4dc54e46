import { median } from './shared/steps.mjs';

const SIZE = 10_000;
const PAGE = 50;
const SAMPLED_PAGES = 20;

/** Runs in the browser. Scrolls to the row's end repeatedly. Returns how long each batch of films took to render. */
async function timePages(row, count) {
  const scroller = [...row.querySelectorAll('div, ul')].find((one) => getComputedStyle(one).overflowX === 'auto');
  const times = [];
  while (times.length < count) {
    const [began, length] = [performance.now(), scroller.scrollWidth];
    scroller.scrollLeft = length;
    while (scroller.scrollWidth === length) {
      if (performance.now() - began > 20_000) throw new Error(`Page ${times.length + 2} never came`);
      await new Promise(requestAnimationFrame);
    }
    times.push(performance.now() - began);
  }
  return times;
}

/**
 * Measures opening a server's library of 10,000 films and scrolling to its end, including the sample server's own time.
 */
export default async ({ app, samples, browser }) => {
  const [address] = (await (await fetch(`${samples}/servers.json`)).json()).jellyfin;
  await fetch(`${address}/test/set`, { method: 'POST', body: JSON.stringify({ extraFilms: SIZE }) });
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  const press = (name, role = 'button') => page.getByRole(role, { name, exact: true }).click();
  await page.goto(app);
  await press('Continue without account');
  await press(/^Settings/, 'tab');
  for (const name of [/^Connections/, 'Connect a Jellyfin server', /^Living Room Jellyfin/]) await press(name);
  await page.getByRole('textbox', { name: 'User name' }).fill('Guest');
  await press('Sign in');
  await page.getByRole('switch', { name: 'Archive' }).waitFor();
  await press('Library', 'tab');
  const pill = page.getByRole('radio', { name: 'Living Room' });
  // Waits until the new tab accepts clicks.
  await pill.click({ trial: true });

  const row = page.getByRole('group', { name: 'Archive' });
  const elements = () => page.evaluate(() => document.querySelectorAll('*').length);
  const began = performance.now();
  await pill.click();
  await row.getByRole('button').first().waitFor();
  const opening = performance.now() - began;
  const elementsBefore = await elements();
  const times = await row.evaluate(timePages, SIZE / PAGE - 1);
  const elementsAfter = await elements();
  await page.close();
  await fetch(`${samples}/test/reset`, { method: 'POST' });
  return [
    ['Server library of 10,000 films: first cards', opening, 'ms'],
    ['  usual page among the first 20', median(times.slice(0, SAMPLED_PAGES)), 'ms'],
    ['  usual page among the last 20', median(times.slice(-SAMPLED_PAGES)), 'ms'],
    ['  elements in the page at the start', elementsBefore, ''],
    ['  elements in the page at the end', elementsAfter, ''],
  ];
};
