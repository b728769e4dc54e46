import type { Page } from '@playwright/test';
import { backendClient } from '../backend';
import { expect, test, type World } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { enterAsGuest, signIn } from '../pages/enter';
import { centreOf } from '../pages/finger';
import { button, described, openTab } from '../pages/locators';
import { planSample, resetSamples } from '../samples';

interface Title {
  id: string;
  type: string;
  name: string;
}

const SERIES = { id: 'tt9920001', type: 'series', name: 'Harbour Lights' };
const FILM = { id: 'tt9910001', type: 'movie', name: 'The Last Lamplighter' };

const playButton = (page: Page) => button(page, /^(Play$|Continue (S\d|-))/);
const episodeRows = (page: Page) => button(page, /^S\d+ · E\d+ /);
const sections = (page: Page) => page.getByRole('heading', { level: 2 });
const openSeason = (page: Page) => page.getByRole('tablist', { name: 'Episodes' }).getByRole('tab', { selected: true });

/** Fills the first row of Home with only these titles. */
const listOnHome = (world: World, ...metas: Title[]) =>
  planSample(world, { path: '/cinemeta/catalog/movie/top', body: { metas }, times: 100 });

const giveMeta = (world: World, meta: Title & Record<string, unknown>) =>
  planSample(world, { path: `/cinemeta/meta/${meta.type}/${meta.id}`, body: { meta }, times: 100 });

async function open(page: Page, { name }: Title): Promise<void> {
  const row = page.getByRole('heading', { name: 'Popular Movies' }).locator('../..');
  await row.getByRole('button', { name: new RegExp(`^${name}`) }).click();
}

async function chooseInMenu(page: Page, action: string): Promise<void> {
  await button(page, 'More title actions').click();
  await button(page, action).click();
}

for (const [device, viewport] of Object.entries({
  phone: { width: 412, height: 915 },
  tablet: { width: 1280, height: 800 },
})) {
  test.describe(`on a ${device}`, () => {
    test.use({ viewport });

    test('a film shows its details, credits and cast, and Play opens its sources', async ({ page, world }) => {
      await listOnHome(world, FILM);
      await enterAsGuest(page);
      await open(page, FILM);
      await expect(sections(page)).toHaveText(['Cast', 'Trailers', 'More Like This', 'About']);
      await expect(page.getByRole('heading', { name: FILM.name, level: 1 })).toBeInViewport();
      await expect(page.getByText(/^Directed by \w+/)).toBeVisible();
      await expect(page.getByText('Fantasy', { exact: true }).filter({ visible: true })).toBeInViewport();
      await expect(described(page, / as /).first()).toBeVisible();
      await expectAccessible(page);

      await playButton(page).click();
      await expect(page.getByTestId('source-row').first()).toBeVisible();
      await expect(page.getByRole('heading', { name: FILM.name })).toBeVisible();
    });

    test('a series opens at the last watched episode, and resumes at its position', async ({ page, world }) => {
      const account = await backendClient(world.backend).createAccount();
      await account.request('POST', '/user/history', {
        imdbId: SERIES.id,
        title: SERIES.name,
        mediaType: 'series',
        profileId: account.profileId,
        season: 2,
        episode: 5,
        currentTime: 72,
        progressSeconds: 72,
        durationSeconds: 180,
        clientUpdatedAt: new Date().toISOString(),
      });
      await listOnHome(world, SERIES);
      await signIn(page, account);
      await expect(page.getByRole('heading', { name: 'Continue Watching' })).toBeVisible();
      await open(page, SERIES);
      await expect(playButton(page)).toHaveText('Continue S2E5 - 1:12');
      await expect(openSeason(page)).toHaveText('Season 2');
      await expect(episodeRows(page).nth(4)).toHaveAccessibleDescription(/^40 % watched\./);
      await expectAccessible(page);

      const streams = [{ name: 'Test card', url: `${world.samples}/films/test-card/x.mp4` }];
      await planSample(world, { path: '/cinemeta/stream/series/', body: { streams } });
      await playButton(page).click();
      await page.getByTestId('source-row').click();
      const position = () => page.locator('video').evaluate((video: HTMLVideoElement) => video.currentTime);
      await expect.poll(position).toBeGreaterThanOrEqual(71);
    });

    test('a season marked as watched has ticks on all aired episodes, also after a restart', async ({
      page,
      world,
    }) => {
      await listOnHome(world, SERIES);
      await enterAsGuest(page);
      await open(page, SERIES);
      const runningSeason = page.getByRole('tab', { name: /^Season \d/ }).last();
      // By keyboard, since the row's arrow button may cover the tab while the tabs scroll.
      const pickSeason = () => runningSeason.press('Enter');
      const expectTicks = async () => {
        await expect(runningSeason).toHaveAccessibleName(/, Watched$/);
        await pickSeason();
        await expect(described(page, /^Watched\./, /^S\d · E1 /)).toBeVisible();
        const toCome = await button(page, /^S\d.* Scheduled /).count();
        expect(toCome).toBeGreaterThan(0);
        await expect(described(page, /^Watched\./)).toHaveCount((await episodeRows(page).count()) - toCome);
      };
      await pickSeason();
      // An upcoming episode can't be played, but supports a long press.
      await episodeRows(page).last().scrollIntoViewIfNeeded();
      await expect(episodeRows(page).last()).toBeDisabled();
      await episodeRows(page).last().hover();
      await page.mouse.down();
      await expect(button(page, 'Mark season as watched')).toBeVisible();
      await page.mouse.up();
      await expect(button(page, 'Mark as watched')).toBeHidden();
      await button(page, 'Mark season as watched').click();
      await expectTicks();

      await page.reload();
      await open(page, SERIES);
      await expectTicks();
    });
  });
}

test('library, favourite and watched marks are saved to the account, and revert if it refuses them', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await listOnHome(world, FILM, SERIES);
  await signIn(page, account);
  await open(page, FILM);
  await button(page, 'Add to Library').click();
  await expect(button(page, 'In Library, Remove from Library')).toHaveText('In Library');
  await chooseInMenu(page, 'Add to favorites');
  await chooseInMenu(page, 'Mark as watched');
  await expect
    .poll(async () => (await account.request('GET', '/sync/snapshot')).data.library)
    .toMatchObject([{ imdbId: FILM.id, title: FILM.name, watchlist: true, isFavorite: true, watched: true }]);
  await button(page, 'More title actions').click();
  await expect(button(page, 'Watch again')).toBeVisible();
  await button(page, 'Mark as unwatched').click();
  await button(page, 'In Library, Remove from Library').click();
  await expect(button(page, 'Add to Library')).toBeVisible();

  await button(page, 'Go back').click();
  await open(page, SERIES);
  await backend.planResponse({ path: '/user/history/mark', status: 400, times: 10 });
  await episodeRows(page).first().click({ button: 'right' });
  await button(page, 'Mark as watched').click();
  await expect(page.getByText('Could not update. Try again.')).toBeVisible();
  await expect(episodeRows(page).first()).not.toHaveAccessibleDescription(/^Watched\./);
});

test("the menu opens a tracker's page, and a party that can't be created keeps its sheet open", async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const linkback = `${world.samples}/`;
  const data = {
    connected: true,
    enabled: true,
    items: [{ imdbId: FILM.id, type: 'movie', title: FILM.name, linkback }],
  };
  for (const path of ['/simkl/status', '/simkl/library']) {
    await backend.planResponse({ path, status: 200, body: { success: true, data }, times: 100 });
  }
  await backend.planResponse({ path: '/watchparty/rooms', status: 500 });
  await listOnHome(world, FILM);
  await signIn(page, account);
  await open(page, FILM);
  const [site] = await Promise.all([page.waitForEvent('popup'), chooseInMenu(page, 'View on Simkl')]);
  await expect(site).toHaveURL(linkback);
  await site.close();

  await button(page, 'Start a Watch Party').click();
  const create = page.getByRole('dialog').getByRole('button', { name: /^(Create|Start)/ });
  await create.click();
  await expect(page.getByRole('dialog', { name: 'Could not start party' })).toBeVisible();
  await button(page, 'OK').click();
  await expect(create).toBeEnabled();
});

test('going back while a party is created stays on the page, and ends the party', async ({ page, world }) => {
  const sent: string[] = [];
  page.on('websocket', (socket) => socket.on('framesent', ({ payload }) => sent.push(String(payload))));
  let letThrough = () => {};
  const held = new Promise<void>((resolve) => {
    letThrough = resolve;
  });
  await page.route('**/http', async (route) => {
    if (route.request().postData()?.includes('/watchparty/rooms')) await held;
    await route.continue();
  });
  await listOnHome(world, FILM);
  await signIn(page, await backendClient(world.backend).createAccount());
  await open(page, FILM);
  const beside = await centreOf(button(page, 'Go back'));
  await button(page, 'Start a Watch Party').click();
  const sheet = page.getByRole('dialog', { name: 'Host a Watch Party' });
  await sheet.getByRole('button', { name: 'Start party' }).click();
  await expect(sheet.getByRole('button', { name: 'Cancel' })).toBeDisabled();
  await page.mouse.click(beside.x, beside.y);
  await page.keyboard.press('Escape');
  await expect(sheet).toBeHidden();
  letThrough();
  await expect.poll(() => sent.join()).toContain('"room:leave"');
  await expect(button(page, 'Start a Watch Party')).toBeVisible();
});

test('leads from a film to its cast, their titles and back; a trailer opens on the video site', async ({
  page,
  world,
}) => {
  await listOnHome(world, FILM);
  await enterAsGuest(page);
  await open(page, FILM);
  const chip = described(page, / as /).first();
  const [person] = (await chip.getAttribute('aria-description'))!.split(' as ');
  await chip.click();
  await expect(page.getByRole('heading', { name: person!, level: 1 })).toBeVisible();
  await expect(page.getByText(/^Born \d+ \w+ \d{4} in /)).toBeVisible();
  await expectAccessible(page);
  await page
    .getByRole('heading', { name: 'Known for' })
    .locator('../..')
    .getByRole('button')
    .filter({ hasNotText: FILM.name })
    .first()
    .click();
  await expect(playButton(page)).toBeVisible();
  await expect(page.getByRole('heading', { level: 1 })).not.toHaveAccessibleName(FILM.name);
  await button(page, 'Go back').click();
  await expect(sections(page)).toHaveText(['Known for']);
  await button(page, 'Go back').click();

  await page.getByRole('heading', { name: 'Trailers' }).scrollIntoViewIfNeeded();
  const [site] = await Promise.all([page.waitForEvent('popup'), button(page, 'Official trailer').click()]);
  await expect(site).toHaveTitle(`${FILM.name}: trailer`);
  await site.close();

  await backendClient(world.backend).planResponse({ path: '/metadata/person/*', status: 404 });
  await chip.click();
  await expect(page.getByText('We could not find this person.')).toBeVisible();
});

test('titles unknown to the backend have a complete page without empty sections', async ({ page, world }) => {
  const withImdbId = { id: 'tt0000011', type: 'movie', name: 'Far Shore' };
  const bare = { id: 'other:1', type: 'series', name: 'Only a Name' };
  const clips = { id: 'other:2', type: 'series', name: 'Clips' };
  await giveMeta(world, {
    ...withImdbId,
    year: '1999',
    runtime: '95 min',
    cast: ['Ann Lee', 'Bo Kim'],
    description: 'Waves and wind. '.repeat(40),
  });
  await giveMeta(world, bare);
  const still = { title: 'First Clip', thumbnail: `${world.samples}/artwork/poster/medium/tt9910001/img` };
  await giveMeta(world, { ...clips, videos: [{ id: 'other:2:a', ...still }] });
  await listOnHome(world, withImdbId, bare, clips);
  await enterAsGuest(page);

  await open(page, withImdbId);
  await expect(sections(page)).toHaveText(['Cast', 'About']);
  await expect(page.getByRole('heading', { level: 1 })).toHaveText(withImdbId.name);
  for (const text of ['1h 35m', 'Ann Lee, Bo Kim', '95 min']) await expect(page.getByText(text)).toBeVisible();
  await button(page, 'More').click();
  await expect(button(page, 'Less')).toBeVisible();
  await button(page, 'Go back').click();

  await open(page, bare);
  await expect(page.getByText(/does not link to IMDb/)).toBeVisible();
  await expect(page.getByRole('heading')).toHaveText([bare.name]);
  await expect(button(page, 'Add to Library')).toBeDisabled();
  await expect(page.getByRole('progressbar')).toHaveCount(0);
  await button(page, 'Start a Watch Party').click();
  await expect(page.getByRole('dialog', { name: 'Sign in to start a party' })).toBeVisible();
  await button(page, 'Cancel').click();
  await button(page, 'Go back').click();

  // Without an IMDb id the episode can't be marked as watched, so its image must not be blurred.
  await open(page, clips);
  const picture = button(page, /First Clip/).locator('img');
  await expect(picture).toBeVisible();
  await expect(picture).toHaveCSS('filter', 'none');
});

test("Home and a film's page show another picture if the backend hangs and the add-on's picture is gone", async ({
  page,
  world,
}) => {
  const film = { ...FILM, background: `${world.samples}/gone.jpg` };
  await listOnHome(world, film);
  await giveMeta(world, film);
  await backendClient(world.backend).planResponse({ path: '/metadata*', delayMs: 60_000, times: 100 });
  await enterAsGuest(page);
  const picture = page.locator(`img[data-shown][src*="/background/large/${FILM.id}/"]`).filter({ visible: true });
  await expect(picture).toHaveCount(1);
  await open(page, film);
  await expect(playButton(page)).toBeVisible();
  await expect(picture).toHaveCount(1);
});

test("on a slow connection, Home waits for the backend's picture", async ({ page, world }) => {
  const film = { ...FILM, background: `${world.samples}/artwork/background/large/tt9910002/img` };
  await listOnHome(world, film);
  await backendClient(world.backend).planResponse({ path: '/metadata*', delayMs: 1500, times: 100 });
  await enterAsGuest(page);
  const picture = page.locator(`img[data-shown][src*="/${FILM.id}-backdrop"]`).filter({ visible: true });
  await expect(picture).toHaveCount(1);
});

test('if no add-on responds the page says so, and shows the title once they are back', async ({ page, world }) => {
  const title = { ...FILM, id: 'tt9910002' };
  await listOnHome(world, title);
  await planSample(world, { path: '/cinemeta/meta', status: 500, times: 100 });
  await enterAsGuest(page);
  await open(page, title);
  await expect(page.getByText('The addon could not be loaded right now.')).toBeVisible();
  await resetSamples(world);
  await expect(playButton(page)).toBeVisible();
});

test('the open season stays while another device marks episodes', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  const videos = [1, 2].flatMap((season) =>
    [1, 2, 3].map((episode) => ({ id: `${season}:${episode}`, season, episode, released: '2020-01-01T00:00:00Z' })),
  );
  await giveMeta(world, { ...SERIES, videos });
  await listOnHome(world, SERIES);
  await signIn(page, account);
  await open(page, SERIES);
  await expect(openSeason(page)).toHaveText('Season 1');
  const episodes = videos.slice(0, 3).map(({ season, episode }) => ({ season, episode }));
  await account.request('POST', '/user/history/mark', {
    imdbId: SERIES.id,
    watched: true,
    episodes,
    title: SERIES.name,
  });
  await expect(page.getByRole('tab', { name: 'Season 1, Watched' })).toBeVisible();
  await expect(openSeason(page)).toHaveText('Season 1');
});

test('an episode that comes out while its page is open can be played', async ({ page, world }) => {
  const released = new Date(Date.now() + 600_000).toISOString();
  await giveMeta(world, { ...SERIES, videos: [{ id: 'a', season: 1, episode: 1, released }] });
  await listOnHome(world, SERIES);
  await page.clock.install();
  await enterAsGuest(page);
  await open(page, SERIES);
  await expect(button(page, /^Coming /)).toBeDisabled();
  await page.clock.fastForward(660_000);
  await expect(playButton(page)).toBeEnabled();
});

test('a long season loads more on scroll, and a rating opens its episode', async ({ page, world }) => {
  const long = { id: 'tt0000012', type: 'series', name: 'Long Road' };
  const numbers = Array.from({ length: 335 }, (_, index) => index + 1);
  const later = Array.from({ length: 12 }, (_, index) => ({ id: `s${index}`, season: index + 2, episode: 1 }));
  await giveMeta(world, {
    ...long,
    videos: [...numbers.map((episode) => ({ id: `e${episode}`, season: 1, episode })), ...later],
  });
  const episodes = numbers.map((episode) => ({
    episode,
    rating: 6 + (episode % 7) / 2,
    votes: 9,
    airDate: '2020-01-01',
  }));
  const body = { data: { seasons: [{ season: 1, episodes }] } };
  await backendClient(world.backend).planResponse({
    path: `/metadata/series/${long.id}/episode-ratings`,
    status: 200,
    body,
  });
  await listOnHome(world, long);
  // A viewport so low that the ratings fill it, and no episode rows are visible above them.
  await page.setViewportSize({ width: 412, height: 500 });
  await enterAsGuest(page);
  await open(page, long);
  await expect(described(page, /^S1 E\d+ · /)).toHaveCount(60);
  await expect(episodeRows(page)).toHaveCount(40);
  await episodeRows(page).last().scrollIntoViewIfNeeded();
  await expect(episodeRows(page)).toHaveCount(80);
  // Rows added above the viewport change the scroll offset. This must not count as scrolling, which would add more
  // rows.
  const showAll = button(page, 'Show all 335 episodes');
  await showAll.evaluate((view) => view.scrollIntoView());
  await expect(episodeRows(page)).toHaveCount(120);
  await expect(showAll).toBeInViewport();
  await (await showAll.elementHandle())!.waitForElementState('stable');
  expect(await episodeRows(page).count()).toBe(120);

  const lastSeason = page.getByRole('tab', { name: 'Season 13' });
  await lastSeason.click();
  await expect(episodeRows(page)).toHaveCount(1);
  // In a wide window, there is more space before the first tab.
  await page.setViewportSize({ width: 1440, height: 500 });
  await expect.poll(async () => (await lastSeason.boundingBox())?.x, 'stays in view').toBeLessThan(1200);
  // In a wider one, all tabs fit, so the row neither moves nor shows arrows.
  await page.setViewportSize({ width: 1920, height: 500 });
  const firstSeason = page.getByRole('tab', { name: 'Season 1', exact: true });
  await expect.poll(async () => (await firstSeason.boundingBox())?.x).toBeGreaterThan(500);
  // Leaves the row first, since arrows that were shown stay until then.
  await button(page, 'Go back').hover();
  await firstSeason.hover();
  await expect(button(page, /^(More of|Back in) Episodes$/)).toHaveCount(0);
  await page.setViewportSize({ width: 412, height: 500 });
  await showAll.click();
  await described(page, /^S1 E100 · /).click();
  await expect(openSeason(page)).toHaveText('Season 1');
  await expect.poll(async () => (await button(page, /^S1 · E100 /).boundingBox())?.y).toBeCloseTo(140, -1);
  await expect.poll(async () => (await openSeason(page).boundingBox())?.x).toBeGreaterThan(0);
});

test("an anime catalogue's episode is stored under IMDb's numbers", async ({ page, world }) => {
  const anime = { id: 'kitsu:990007', type: 'series', name: 'Skybound Academy' };
  const videos = Array.from({ length: 2 }, (_, index) => ({
    id: `${anime.id}:${index + 1}`,
    season: 1,
    episode: index + 1,
  }));
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const map = { status: 'mapped', imdbId: 'tt9920007', episodes: [[1, 2, 3]] };
  await backend.planResponse({ path: '/metadata/episode-map/*', status: 200, body: { success: true, data: map } });
  await giveMeta(world, { ...anime, name: 'Skybound Academy 2nd Season', videos });
  await listOnHome(world, anime);
  await signIn(page, account);
  await open(page, anime);
  await expect(episodeRows(page).last()).toContainText('Progress not saved for this episode');
  await expect(episodeRows(page).first()).not.toContainText('Progress not saved');
  await episodeRows(page).first().click({ button: 'right' });
  await button(page, 'Mark as watched').click();
  await expect(episodeRows(page).first()).toHaveAccessibleDescription(/^Watched\./);
  await expect
    .poll(async () => (await account.request('GET', '/sync/snapshot')).data.history)
    .toMatchObject([{ imdbId: 'tt9920007', season: 2, episode: 3 }]);
});

// The test's clock shows 9 March in Pago Pago, and 11 March in Kiritimati.
for (const [timezoneId, status, next] of [
  ['Pacific/Pago_Pago', 'New episodes · next on Tue 10 Mar', / Tue 10 Mar (?!2026)/],
  ['Pacific/Kiritimati', 'Returning series', / Wed 11 Mar (?!2026)/],
] as const) {
  test.describe(`in ${timezoneId}`, () => {
    test.use({ timezoneId });

    test('dates stay as given, while times and "today" are local', async ({ page, world }) => {
      const title = { id: 'tt0000013', type: 'series', name: 'Date Line' };
      const days = ['2026-01-01T00:00:00.000Z', '2026-03-10T23:30:00.000Z'];
      await giveMeta(world, {
        ...title,
        videos: days.map((released, index) => ({ id: released, season: 1, episode: index + 1, released })),
      });
      const data = {
        tmdbId: 1,
        status: 'Returning Series',
        firstAired: '2026-01-01',
        nextEpisode: { episode: 2, airDate: '2026-03-10' },
      };
      await backendClient(world.backend).planResponse({
        path: '/metadata/details-extra/*',
        status: 200,
        body: { success: true, data },
      });
      await listOnHome(world, title);
      await page.clock.setSystemTime('2026-03-10T10:30:00Z');
      await enterAsGuest(page);
      await open(page, title);
      await expect(episodeRows(page).first()).toHaveAccessibleName(/ 1 Jan (?!2026)/);
      await expect(episodeRows(page).last()).toHaveAccessibleName(next);
      await expect(page.getByText('1 Jan 2026')).toBeVisible();
      await expect(page.getByText(status, { exact: true }).last()).toBeVisible();
    });
  });
}

test('undoing an accidental mark keeps the position of a film and an episode', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  const left = { currentTime: 100, progressSeconds: 100, durationSeconds: 180, profileId: account.profileId };
  for (const [{ id: imdbId, type: mediaType, name: title }, episode] of [
    [FILM, {}],
    [SERIES, { season: 1, episode: 1 }],
  ] as const) {
    const clientUpdatedAt = new Date().toISOString();
    await account.request('POST', '/user/history', { ...left, ...episode, imdbId, mediaType, title, clientUpdatedAt });
  }
  await listOnHome(world, FILM, SERIES);
  await signIn(page, account);
  const continued = page.getByRole('button', { description: /left$/ });
  await expect(continued).toHaveCount(2);

  await open(page, SERIES);
  for (const [action, next] of [
    ['Mark as watched', /^Play/],
    ['Mark as unwatched', 'Continue S1E1 - 1:40'],
  ] as const) {
    await episodeRows(page).first().click({ button: 'right' });
    await button(page, action).click();
    await expect(playButton(page)).toHaveText(next);
  }
  await button(page, 'Go back').click();
  const nothingSaved = page.getByRole('heading', { name: 'No saved titles yet' });
  await openTab(page, 'Library');
  await expect(nothingSaved).toBeVisible();
  await openTab(page, 'Home');

  await open(page, FILM);
  const onAccount = async () => (await account.request('GET', '/sync/snapshot')).data.library.length;
  await button(page, 'Add to Library').click();
  await expect.poll(onAccount).toBe(1);
  await button(page, 'In Library, Remove from Library').click();
  await expect.poll(onAccount).toBe(0);
  await button(page, 'Add to Library').click();
  await expect(playButton(page)).toHaveText('Continue - 1:40');
  await button(page, 'Go back').click();
  await expect(continued).toHaveCount(2);
  await openTab(page, 'Library');
  await expect(page.getByRole('heading', { name: 'In progress' })).toBeVisible();
  await expect(nothingSaved).toBeHidden();
});
