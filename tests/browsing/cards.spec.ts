import type { Locator, Page, Route } from '@playwright/test';
import { ART_LOAD_TIMEOUT_MS, ART_RETRY_MS } from '../../src/cards/artwork/ArtController';
import { disableTimeouts } from '../disableTimeouts';
import { expect, test } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { planSample } from '../samples';

const RETRY_BY_CLOCK_MS = 5000;

const openCards = (page: Page) => page.goto('/dev.html?page=gallery&topic=cards');
const row = (page: Page, title: string) =>
  page.getByRole('heading', { name: title, exact: true }).locator('xpath=../..');

const imageUrlsIn = (container: Locator) =>
  container
    .locator('img')
    .evaluateAll((pictures) =>
      (pictures as HTMLImageElement[])
        .filter((picture) => picture.naturalWidth > 0 && getComputedStyle(picture).opacity === '1')
        .map((picture) => picture.src),
    );

test('a missing image is replaced by the fallback, then by the title, and loads when the server is back', async ({
  page,
  request,
  world,
}) => {
  await openCards(page);
  const figure = page.getByRole('figure', { name: 'Second address' });
  // Scrolls again, since rows that load above may push the figure out of reach, where images don't load.
  await expect
    .poll(() => figure.scrollIntoViewIfNeeded().then(() => imageUrlsIn(figure)))
    .toEqual([expect.stringContaining('tt9910001')]);

  const setPictures = (on: boolean) => request.post(`${world.samples}/test/pictures`, { data: { on } });
  await setPictures(false);
  const fresh = await page.context().browser()!.newContext();
  await disableTimeouts(fresh, RETRY_BY_CLOCK_MS);
  const other = await fresh.newPage();
  await other.goto(`${world.app}/dev.html?page=gallery&topic=cards`);
  const card = row(other, 'Popular films').getByRole('button', { name: /^The Quiet Machine/ });
  // The name appears twice: in place of the image, and below it.
  await expect(card.getByText('The Quiet Machine')).toHaveCount(2);
  await setPictures(true);
  const offline = await other.evaluateHandle(() => ({
    received: new Promise<void>((resolve) => addEventListener('offline', () => resolve())),
  }));
  await fresh.setOffline(true);
  await offline.evaluate(({ received }) => received);
  await fresh.setOffline(false);
  await expect.poll(() => imageUrlsIn(card)).not.toEqual([]);
  await expect(card.getByText('The Quiet Machine')).toHaveCount(1);
  await fresh.close();
});

test("a card shows its title as soon as the image's first URL has failed", async ({ page, world }) => {
  const channel = { id: 'own:1', type: 'tv', name: 'Channel One', poster: 'http://logos.test/1.png' };
  const blank = { ...channel, id: 'own:2', name: 'Channel Two', poster: 'http://logos.test/pixel.svg' };
  await planSample(world, { path: '/cinemeta/catalog/movie/top', body: { metas: [channel, blank] }, times: 100 });
  await page.route('https://logos.test/*', (route) => route.abort());
  const pixel = '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>';
  await page.route('https://logos.test/pixel.svg', (route) =>
    route.fulfill({ body: pixel, contentType: 'image/svg+xml' }),
  );
  // This URL never responds.
  await page.route('http://logos.test/*', () => {});
  await disableTimeouts(page, ART_LOAD_TIMEOUT_MS);
  await enterAsGuest(page);
  for (const { name } of [channel, blank]) {
    const card = row(page, 'Popular Movies').getByRole('button', { name });
    await expect(card.getByText(name)).toHaveCount(2);
  }
});

test('an image loads if its host was silent at first', async ({ page, world }) => {
  const film = { id: 'own:1', type: 'movie', name: 'Late Film', poster: 'https://art.test/1.svg', imdbRating: '7' };
  await planSample(world, { path: '/cinemeta/catalog/movie/top', body: { metas: [film] }, times: 100 });
  const body = '<svg xmlns="http://www.w3.org/2000/svg" width="20" height="30"/>';
  let isSilent = true;
  await page.route(film.poster, (route) =>
    isSilent ? undefined : route.fulfill({ body, contentType: 'image/svg+xml' }),
  );
  await page.clock.install();
  await enterAsGuest(page);
  const card = row(page, 'Popular Movies').getByRole('button', { name: film.name });
  // The image, and the blurred copy behind the rating.
  await expect(card.locator('img')).toHaveCount(2);
  isSilent = false;
  await page.clock.runFor(ART_LOAD_TIMEOUT_MS + ART_RETRY_MS);
  await expect.poll(() => imageUrlsIn(card)).toContain(film.poster);
});

test('a slow host has time to send one image after the other', async ({ page, world }) => {
  const films = [1, 2].map((at) => ({ id: `own:${at}`, name: `Film ${at}`, poster: `https://art.test/${at}.svg` }));
  const metas = films.map((film) => ({ ...film, type: 'movie' }));
  await planSample(world, { path: '/cinemeta/catalog/movie/top', body: { metas }, times: 100 });
  const requests: Route[] = [];
  await page.route('https://art.test/*', (route) => void requests.push(route));
  await page.clock.install();
  await enterAsGuest(page);
  await expect.poll(() => requests.length).toBe(2);
  for (const { name, poster } of films) {
    // The second one takes longer than `ART_LOAD_TIMEOUT_MS`.
    await page.clock.runFor(0.6 * ART_LOAD_TIMEOUT_MS);
    const body = '<svg xmlns="http://www.w3.org/2000/svg" width="20" height="30"/>';
    const request = requests.find((route) => route.request().url() === poster)!;
    await request.fulfill({ body, contentType: 'image/svg+xml' });
    const card = row(page, 'Popular Movies').getByRole('button', { name });
    await expect.poll(() => imageUrlsIn(card)).toContain(poster);
  }
});

test('in a heading that is too long the source is cut off before the title', async ({ page }) => {
  await page.setViewportSize({ width: 280, height: 915 });
  await openCards(page);
  // Includes fractions of a pixel, which are enough for an ellipsis.
  const isCut = (text: string) =>
    row(page, 'Popular films')
      .getByText(text)
      .evaluate((line) => {
        const words = new Range();
        words.selectNodeContents(line);
        return words.getBoundingClientRect().right > line.getBoundingClientRect().right + 0.1;
      });
  await expect.poll(() => Promise.all(['Popular films', '· Cinemeta'].map(isCut))).toEqual([false, true]);
});

const titleAndYearOf = async (card: Locator) => (await card.innerText()).split('\n').slice(-2).join(' ');

test.describe('on a desktop', () => {
  test.use({ viewport: { width: 1280, height: 800 }, hasTouch: false });

  test('under the mouse, the picture of a card grows, but not its logo, which would lose its edges', async ({
    page,
  }) => {
    // After this time, a card shows its title in place of the logo.
    await disableTimeouts(page, 600);
    await openCards(page);
    const logo = page.getByRole('button').getByRole('img', { name: 'Kingdom of Embers' }).first();
    await logo.hover();
    await expect(page.locator('button:hover img').first()).toHaveCSS('scale', '1.05');
    await expect(logo.locator('img')).toHaveCSS('scale', 'none');
  });

  test('arrows and keys reach the end of a row that renders only nearby cards', async ({ page }) => {
    await openCards(page);
    const films = row(page, 'Popular films');
    const cards = films.getByRole('button', { description: /^rated/ });
    await cards.first().hover();
    const next = films.getByRole('button', { name: 'More of Popular films' });
    await expect(next).toBeVisible();
    const first = await titleAndYearOf(cards.first());
    await expect(async () => {
      if (await next.isEnabled()) await next.click({ timeout: 1000 });
      await expect(next, 'it stays, or the next press would meet a card').toBeDisabled({ timeout: 1000 });
    }).toPass();
    const last = await titleAndYearOf(cards.last());
    expect(await cards.count()).toBeLessThan(16);
    await expect(films.getByRole('button', { name: first })).toHaveCount(0);

    await page.reload();
    await cards.first().focus();
    await page.keyboard.press('ArrowRight');
    await expect(cards.nth(1)).toBeFocused();
    // Simulates keys pressed faster than the page renders: the next card must already exist.
    const cutOff = await cards.first().evaluate(async (first) => {
      const names: (string | null)[] = [];
      for (let item = first.parentElement?.nextElementSibling; item; item = item.nextElementSibling) {
        const card = item.firstElementChild as HTMLElement;
        card.focus();
        await Promise.resolve();
        const { left, right } = card.getBoundingClientRect();
        if (left < 0 || right > innerWidth) names.push(card.textContent);
      }
      return names;
    });
    expect(cutOff).toEqual([]);
    await expect(films.getByRole('button', { name: last })).toBeFocused();
    await expect(films.getByRole('button', { name: last })).toBeInViewport({ ratio: 1 });

    await page.setViewportSize({ width: 1280, height: 580 });
    await expect.poll(async () => (await cards.last().boundingBox())?.height).toBeLessThan(360);
  });
});
