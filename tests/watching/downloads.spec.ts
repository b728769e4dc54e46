import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from '@playwright/test';
import { findProgram } from '../../server/findProgram.mjs';
import type { Device } from '../../src/dev/DevicePage';
import { type AccountDevice, backendClient } from '../backend';
import { type DownloadHost, startDownloadHost } from '../hosts/downloadHost';
import { FILM_S } from '../hosts/films';
import { startCompanion } from '../hosts/ownCompanion';
import { test as base, expect } from '../kinzo';
import { loseNextResponse } from '../lostResponses';
import { expectAccessible } from '../pages/accessibility';
import { addAddons } from '../pages/addonsPage';
import { enterAsGuest, signIn } from '../pages/enter';
import { button, described, field, heading, openTab, press } from '../pages/locators';
import { addPictureClock, pictureTime } from '../pages/pictureClock';
import { expectPlaying, openTitle, pauseAt, pressPlay, showControls } from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';
import { planSample } from '../samples';

declare const device: Device;

const FILM = { id: 'tt9910001', title: 'The Last Lamplighter' };
const SERIES = { id: 'tt9920001', title: 'Harbour Lights' };
const episode = (number: number) => `${SERIES.id}:1:${number}`;
/** Starts with zero bytes, so that it isn't taken for an HTML page. */
const BYTES = Buffer.concat([Buffer.alloc(8), randomBytes(3 * 1024 ** 2)]);

/** A companion with its own data folder, which can be restarted. */
interface Computer {
  address: string;
  home: string;
  /** Path of the folder with a profile's downloads, or of "art", which has the posters. */
  folder(name?: string): Promise<string>;
  /** Kills and restarts the companion. With `isCutOff`, no external service responds. */
  restart(isCutOff?: boolean): Promise<void>;
  /** Opens the app, as a guest by default, and adds an add-on that offers this file for every title. */
  enterWith(file: Buffer, ending?: string, enter?: (page: Page) => Promise<void>): Promise<DownloadHost>;
}

const test = base.extend<{ companion: Omit<Computer, 'enterWith'>; computer: Computer }>({
  async companion({ world }, use) {
    const home = await mkdtemp(join(tmpdir(), 'kinzo-downloads-'));
    const services = /"settings":(\{.*?\})/.exec(await (await fetch(world.app)).text())![1]!;
    const start = (port: string, launchSettings: string) =>
      startCompanion({ KINZO_HOME: home, KINZO_PORT: port, KINZO_LAUNCH_SETTINGS: launchSettings });
    let { child, address } = await start('0', services);
    const end = (signal: NodeJS.Signals) => Promise.all([once(child, 'exit'), child.kill(signal)]);
    await use({
      address,
      home,
      async folder(name = 'guest') {
        const [browser = ''] = await readdir(join(home, 'downloads'));
        return join(home, 'downloads', browser, 'kinzo-downloads', name);
      },
      async restart(isCutOff) {
        await end('SIGKILL');
        ({ child } = await start(new URL(address).port, isCutOff ? services.replace(/:\d{4,5}/g, ':2') : services));
      },
    });
    await end('SIGTERM');
    await rm(home, { recursive: true, force: true });
  },
  baseURL: ({ companion }, use) => use(companion.address),
  async computer({ companion, page }, use) {
    let host: DownloadHost | undefined;
    await use({
      ...companion,
      async enterWith(file, ending, enter = enterAsGuest) {
        host = await startDownloadHost(file, ending);
        await enter(page);
        await addAddons(page, host.manifestUrl);
        return host;
      },
    });
    host?.stop();
  },
});

const rowOf = (page: Page, label: string) => page.getByRole('group', { name: label });
const source = (page: Page) => page.getByTestId('source-row').filter({ hasText: 'Release' }).locator('..');

async function saveSource(page: Page, result = 'Saving offline'): Promise<void> {
  await source(page).getByRole('button', { name: 'Download', exact: true }).click();
  await expect(page.getByRole('heading', { name: result })).toBeVisible();
  await press(page, 'OK');
}

/** Downloads episodes from Home, one after another, without reloading the app. */
async function saveEpisodes(page: Page, results: (string | undefined)[]): Promise<void> {
  await openTitle(page, SERIES.title);
  for (const [index, result] of results.entries()) {
    if (index > 0) await press(page, 'Back');
    await press(page, new RegExp(`^S1 · E${index + 1} `));
    await saveSource(page, result);
  }
}

const openDownloads = (page: Page) =>
  source(page)
    .getByRole('button', { name: /Open Downloads$/ })
    .click();

test('a third download is queued, one is paused and resumed, and a failed one is retried with a new link', async ({
  page,
  computer,
}) => {
  const host = await computer.enterWith(BYTES);
  host.responses.set(episode(1), 'held').set(episode(2), 'held').set(episode(3), 'expired');
  await saveEpisodes(page, [undefined, undefined, 'Added to the queue']);
  await openDownloads(page);
  const [first, second, third] = [rowOf(page, 'E1 ·'), rowOf(page, 'E2 ·'), rowOf(page, 'E3 ·')];
  await expect(third).toContainText('Queued');
  await expect(third.getByRole('button')).toHaveCount(1);
  await expect(first).toContainText(/5\d%\s+·\s+\d+ KB\/s\s+·\s+\d+(s| min) left/);
  await expectAccessible(page);
  await page.goto('/');
  await openSettings(page, 'Downloads', 'Manage downloads');
  await expect(third).toContainText('Queued');

  host.release(episode(1));
  await expect(first).toContainText('3 MB');
  await expect(third).toContainText('Link expired. Tap retry for a fresh one.');
  await second.getByRole('button', { name: /^Pause/ }).click();
  await expect(second).toContainText('Paused');
  await press(page, `Retry ${SERIES.title}`);
  await expect(page.getByRole('status')).toHaveText('2 files saved · 6 MB');
  host.release(episode(2));
  await press(page, `Resume ${SERIES.title}`);
  await expect(page.getByRole('status')).toHaveText('3 files saved · 9 MB');
  const folder = await computer.folder();
  const files = await readdir(folder);
  expect(files).toHaveLength(3);
  for (const name of files) expect((await readFile(join(folder, name))).equals(BYTES), name).toBe(true);

  await press(page, `Delete all downloads of ${SERIES.title}`);
  await press(page, 'Delete all');
  await expect(page.getByRole('heading', { name: 'Nothing saved offline yet.' })).toBeVisible();
  expect([await readdir(folder), await readdir(await computer.folder('art'))]).toEqual([[], []]);
});

/** The number of received bytes as last recorded by the companion, which resumes there after a restart. */
async function bytesWrittenDown({ home }: Computer): Promise<number> {
  const note = (await readdir(home, { recursive: true })).find((name) => /transfers\/\w+\.json$/.test(name));
  return JSON.parse(await readFile(join(home, note!), 'utf8')).received;
}

test('a download survives a restart of the page and the companion, and reports a file deleted by hand', async ({
  page,
  computer,
}) => {
  const host = await computer.enterWith(BYTES);
  host.responses.set(FILM.id, 'held');
  await pressPlay(page, FILM.title);
  await saveSource(page);
  await openDownloads(page);
  const row = rowOf(page, FILM.title);
  await expect(row).toContainText(/[56]\d%/);

  await page.goto('about:blank');
  await expect.poll(() => bytesWrittenDown(computer)).toBeGreaterThan(0);
  await computer.restart();
  await page.goto('/');
  await openSettings(page, 'Downloads', 'Manage downloads');
  await expect(row).toContainText(/[56]\d%/);
  const folder = await computer.folder();
  const file = join(folder, `${FILM.id}__.mp4`);
  expect(await readdir(folder)).toEqual([`${FILM.id}__.mp4.part`]);
  host.release(FILM.id);
  await expect(row).toContainText('3 MB');
  expect((await readFile(file)).equals(BYTES)).toBe(true);
  expect(host.starts.map((start) => start > 0)).toEqual([false, true]);

  await rm(file);
  await press(page, `Play ${FILM.title}`);
  await expect(page.getByText('This download is no longer on your device.')).toBeVisible();
  await press(page, 'OK');
  await expect(row).toContainText('File no longer on this device.');
  // The source is gone, so the user has to choose another.
  host.stop();
  await press(page, `Retry ${FILM.title}`);
  await expect(page.getByTestId('source-row').first()).toBeVisible();
  await press(page, 'Back');
  await expect(row).toContainText('Source no longer available. Pick another one.');
});

test('the first download of a page and a later one say so if the companion has stopped', async ({ page, computer }) => {
  await computer.enterWith(BYTES);
  await openTitle(page, SERIES.title);
  for (const number of [1, 2]) {
    await press(page, new RegExp(`^S1 · E${number} `));
    await expect(source(page)).toBeVisible();
    await page.route('**', (route) => route.abort());
    await source(page).getByRole('button', { name: 'Download', exact: true }).click();
    await expect(page.getByText("Kinzo isn't running on this computer. Start it again.")).toBeVisible();
    await press(page, 'OK');
    await page.unroute('**');
    await saveSource(page);
    await press(page, 'Back');
  }
});

test('"Play offline" reports whether the companion has stopped or the file is missing', async ({ page, computer }) => {
  await computer.enterWith(BYTES);
  await pressPlay(page, FILM.title);
  await saveSource(page);
  await expect(button(page, 'Play offline')).toBeVisible();
  await page.route('**', (route) => route.abort());
  await press(page, 'Play offline');
  await expect(page.getByText("Kinzo isn't running on this computer. Start it again.")).toBeVisible();
  await press(page, 'OK');
  await page.unroute('**');
  await rm(join(await computer.folder(), `${FILM.id}__.mp4`));
  await press(page, 'Play offline');
  await expect(page.getByText('This download is no longer on your device.')).toBeVisible();
});

async function deleteAccount(page: Page, { password }: AccountDevice): Promise<void> {
  await openSettings(page, 'Account', 'Delete account');
  await field(page, 'Enter your password to confirm').fill(password);
  await field(page, 'Type DELETE to confirm').fill('DELETE');
  await press(page, 'Delete My Account');
  await expect(heading(page, 'Welcome back')).toBeVisible();
  await expect(page.getByRole('alert')).toBeHidden();
}

const ways: Record<string, (page: Page, account: AccountDevice, profileId: string) => Promise<unknown>> = {
  'a profile that is deleted on another device': (_, account, profileId) =>
    account.request('DELETE', `/profiles/${profileId}`),
  'an account that is deleted here': deleteAccount,
  async 'an account that is deleted here, whose response is lost,'(page, account) {
    await loseNextResponse(page, 'POST', '/auth/account/delete');
    await deleteAccount(page, account);
  },
};
for (const [what, remove] of Object.entries(ways)) {
  test(`${what} deletes its downloaded files`, async ({ page, computer, world }) => {
    const account = await backendClient(world.backend).createAccount();
    const { profile } = await account.request('POST', '/profiles', { name: 'Ben' });
    await computer.enterWith(BYTES, 'mp4', () => signIn(page, account, 'Ben'));
    await pressPlay(page, FILM.title);
    await saveSource(page);
    await expect(button(page, 'Play offline')).toBeVisible();
    const saved = async () => readdir(await computer.folder(profile.id.replaceAll('-', '_')));
    expect(await saved()).toEqual([`${FILM.id}__.mp4`]);
    await page.goto('/');
    await remove(page, account, profile.id);
    await expect.poll(saved).toEqual([]);
  });
}

test('a guest is told at sign-in that their downloads stay, and finds them as a guest again', async ({
  page,
  computer,
  world,
}) => {
  const account = await backendClient(world.backend).createAccount();
  await computer.enterWith(BYTES);
  await pressPlay(page, FILM.title);
  await saveSource(page);
  await expect(button(page, 'Play offline')).toBeVisible();
  await page.goto('/');
  await openSettings(page, 'Account', 'Sign in or create an account');
  await field(page, 'Email').fill(account.email);
  await field(page, 'Password').fill(account.password);
  await press(page, 'Sign In');
  const question = page.getByRole('dialog');
  await expect(question).toContainText('Your downloads stay on this device.');
  await question.getByRole('button', { name: /sign in$/i }).click();
  await openSettings(page, 'Downloads', 'Manage downloads');
  await expect(heading(page, 'Nothing saved offline yet.')).toBeVisible();
  await page.goto('/');
  await openSettings(page, 'Account', 'Sign out');
  await press(page.getByRole('dialog'), 'Sign out');
  await press(page, 'Continue without account');
  await openSettings(page, 'Downloads', 'Manage downloads');
  await expect(page.getByRole('status')).toHaveText(/^1 file saved/);
});

test("losing the response to a profile's deletion keeps the other profiles' downloads", async ({
  page,
  computer,
  world,
}) => {
  const account = await backendClient(world.backend).createAccount({ profileName: 'Anna' });
  const { profile: ben } = await account.request('POST', '/profiles', { name: 'Ben' });
  await account.request('POST', '/profiles', { name: 'Cleo' });
  await computer.enterWith(BYTES, 'mp4', () => signIn(page, account, 'Ben'));
  await pressPlay(page, FILM.title);
  await saveSource(page);
  await expect(button(page, 'Play offline')).toBeVisible();
  await page.goto('/');
  await openSettings(page, 'Account', 'Manage profiles');
  await press(page, 'Use Anna');
  await openSettings(page, 'Account', 'Manage profiles');
  await press(page, 'Manage profiles');
  await press(page, 'Edit Ben');
  await press(page, 'Use This Profile');
  await page.goBack();
  await press(page, 'Edit Cleo');
  await loseNextResponse(page, 'DELETE', '/profiles/');
  await press(page, 'Delete Profile');
  await press(page, 'Delete');
  await expect(heading(page, 'Manage profiles')).toBeVisible();
  await expect(page.getByRole('button', { name: /^Edit / })).toHaveCount(2);
  await page.reload();
  await openSettings(page, 'Downloads', 'Manage downloads');
  await expect(page.getByRole('status')).toHaveText(/^1 file saved/);
  expect(await readdir(await computer.folder(ben.id.replaceAll('-', '_')))).toEqual([`${FILM.id}__.mp4`]);
});

test('a profile that becomes a kid’s keeps its downloads for kids, even if no title can be looked up', async ({
  page,
  computer,
  films,
  world,
}) => {
  const [forKids, grownUp] = ['Pip and the Cloud Whale', 'The Quiet Machine'];
  const account = await backendClient(world.backend).createAccount();
  const { profile } = await account.request('POST', '/profiles', { name: 'Ben' });
  const film = await longFilm(computer, films.folder, 'mp4');
  await computer.enterWith(film, 'mp4', () => signIn(page, account, 'Ben'));
  for (const title of [forKids, grownUp]) {
    await page.goto('/');
    await pressPlay(page, title);
    await saveSource(page);
    await expect(button(page, 'Play offline')).toBeVisible();
  }

  await planSample(world, { path: '/cinemeta/meta/', status: 500, times: 1000 });
  await page.goto('/');
  await openSettings(page, 'Downloads', 'Manage downloads');
  await press(page, `Play ${grownUp}`);
  await expectPlaying(page);
  await account.request('PATCH', `/profiles/${profile.id}`, { isKid: true });
  await expect(page.getByRole('heading', { name: 'Not available on this profile' })).toBeVisible();
  await press(page, 'OK');
  await expect(page.getByRole('status')).toHaveText(/^1 file saved/);
  await expect(rowOf(page, grownUp)).toHaveCount(0);

  await computer.restart(true);
  await page.addInitScript(() => Object.defineProperty(navigator, 'onLine', { value: false }));
  await page.goto('/');
  await openSettings(page, 'Downloads', 'Manage downloads');
  await expect(rowOf(page, forKids)).toBeVisible();
  await expect(rowOf(page, grownUp)).toHaveCount(0);
});

test('a full disk and an HTML page instead of the film are reported, and leave no file', async ({ page, computer }) => {
  const host = await computer.enterWith(BYTES);
  host.responses.set(episode(1), 'larger than the disk').set(episode(2), 'page').set(episode(3), 'page');
  host.responses.set(episode(4), 'held');
  host.declared.set(episode(2), '2 GB');
  await saveEpisodes(page, [undefined, undefined, undefined, undefined]);
  await openDownloads(page);
  await expect(rowOf(page, 'E1 ·')).toContainText('Not enough storage space.');
  await expect(rowOf(page, 'E2 ·')).toContainText('Source not ready yet. Try again later.');
  await expect(rowOf(page, 'E3 ·')).toContainText('Download failed. Tap retry.');
  await rowOf(page, 'E4 ·')
    .getByRole('button', { name: /^Delete/ })
    .click();
  await press(page, 'Delete');
  await expect(rowOf(page, 'E4 ·')).toHaveCount(0);
  await expect.poll(async () => readdir(await computer.folder())).toEqual([]);

  await page.route('**/downloads/files/free', (route) =>
    route.fulfill({ json: 1e9, headers: { 'access-control-allow-origin': '*' } }),
  );
  await rowOf(page, 'E3 ·')
    .getByRole('button', { name: /^Retry/ })
    .click();
  await expect(page.getByRole('heading', { name: 'Not enough space' })).toBeVisible();
});

/** Restarts offline. Ends on the Downloads screen. */
async function startOffline(page: Page, computer: Computer): Promise<void> {
  await computer.restart(true);
  await page.addInitScript(() => Object.defineProperty(navigator, 'onLine', { value: false }));
  await page.goto('/');
  // Clicks the icon, which stays when the text is hidden.
  await button(page, 'You’re offline. Tap for downloads').click({ position: { x: 17, y: 17 } });
}

const LOOPS = 15;

/** Shows the controls, and returns the playback position in seconds. */
async function position(page: Page): Promise<number> {
  await page.mouse.move(100 + Math.random() * 50, 300);
  return Number(
    (await page
      .getByRole('slider')
      .getAttribute('aria-valuenow', { timeout: 500 })
      .catch(() => null)) ?? -1,
  );
}

/** Expects playback to continue from about that second, with frame and controls in agreement. */
async function expectPlayingFrom(page: Page, second: number): Promise<void> {
  await expect(async () => {
    const [shown, drawn] = [await position(page), await pictureTime(page)];
    expect(shown).toBeGreaterThan(second + 1);
    expect(shown).toBeLessThan(second + 30);
    expect(Math.abs(drawn - (shown % FILM_S))).toBeLessThan(2);
  }).toPass();
}

/** A film long enough for the next episode to be offered. */
async function longFilm(computer: Computer, folder: string, ending: string): Promise<Buffer> {
  const long = join(computer.home, `long.${ending}`);
  const looped = ['-stream_loop', String(LOOPS - 1), '-i', join(folder, `film.${ending}`)];
  await promisify(execFile)(findProgram('ffmpeg')!, [...looped, '-map', '0:v', '-map', '0:a:0', '-c', 'copy', long]);
  return readFile(long);
}

test('offline, the next downloaded episode follows a season’s last, also after a start without a network', async ({
  page,
  computer,
  films,
}) => {
  const expectNextToFollow = async () => {
    await rowOf(page, 'E8 ·').getByRole('button', { name: /^Play/ }).click();
    await expectPlaying(page);
    await pauseAt(page, LOOPS * FILM_S - 10);
    await press(page, 'Play Now');
    await expectPlaying(page);
    await showControls(page);
    await expect(page.getByText('S2 E1 · Flotsam', { exact: true })).toBeVisible();
  };
  const host = await computer.enterWith(await longFilm(computer, films.folder, 'mp4'));
  await openTitle(page, SERIES.title);
  await press(page, /^S1 · E8 /);
  await saveSource(page);
  await press(page, 'Back');
  await openTab(page, 'Season 2');
  await press(page, /^S2 · E1 /);
  await saveSource(page);
  await openDownloads(page);
  await expect(page.getByRole('status')).toHaveText(/^2 files saved/);
  host.stop();
  await expectNextToFollow();
  await startOffline(page, computer);
  await expectNextToFollow();
});

for (const [engine, ending] of [
  ['exo', 'mp4'],
  ['mpv', 'mkv'],
] as const) {
  test(`offline, a downloaded ${ending} plays, seeks and resumes on ${engine}`, async ({ page, computer, films }) => {
    const host = await computer.enterWith(await longFilm(computer, films.folder, ending), ending);
    await pressPlay(page, FILM.title);
    await saveSource(page);
    await expect(button(page, 'Play offline')).toBeVisible();
    await expect.poll(async () => readdir(await computer.folder('art')).catch(() => [])).toEqual([`${FILM.id}.jpg`]);

    await page.goto('/dev.html?page=device');
    await page.getByRole('heading', { name: 'Device' }).waitFor();
    await page.evaluate(
      (videoPlayerEngine) => device.keyValueStore.set('settings_guest', JSON.stringify({ videoPlayerEngine })),
      engine,
    );
    host.stop();
    await addPictureClock(page);
    await startOffline(page, computer);
    const poster = page.locator('img[src*="/art/"]');
    await expect.poll(() => poster.evaluate((picture: HTMLImageElement) => picture.naturalWidth)).toBeGreaterThan(0);

    const middle = (LOOPS * FILM_S) / 2;
    await press(page, `Play ${FILM.title}`);
    await expectPlayingFrom(page, 0);
    await page.getByRole('slider').click();
    await expectPlayingFrom(page, middle);
    await press(page, 'Close player');
    await press(page, `Play ${FILM.title}`);
    await expectPlayingFrom(page, middle);
    await press(page, 'Close player');

    await press(page, 'Go back');
    const card = described(page, / left/, FILM.title);
    await expect(card).toContainText('Saved');
    await card.click();
    await expectPlayingFrom(page, middle);
  });
}
