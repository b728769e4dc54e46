import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from '@playwright/test';
import { zipSync } from 'fflate';
import { backendClient } from '../backend';
import { hostFilms, makeFilms } from '../hosts/films';
import { expect, test, type World } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { accountWithAddons } from '../pages/addonsPage';
import { enterAsGuest, signIn } from '../pages/enter';
import { sampleTitles } from '../pages/libraryPage';
import { button, press } from '../pages/locators';
import {
  chooseEngine,
  expectPlaying,
  offerSources,
  openTitle,
  pauseAt,
  pressControl,
  pressPlay,
  shownSeconds,
  sourceRow,
  videoState,
} from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';
import { hasBitmapSubtitle } from '../pages/videoPage';
import { planSample } from '../samples';

test.use({ viewport: { width: 915, height: 412 } });

const FILM = 'The Quiet Machine';
const SERIES = 'Static Bloom';
const WITHOUT_TEXT = '/films/test-card/card.mp4';
const WITH_TEXT = '/films/tt9910025/film.mkv';
const ENGINES = { exo: 'Exo', mpv: 'MPV' };

const bottomText = (page: Page) => page.getByTestId('subtitle-bottom');
const radio = (page: Page, name: string | RegExp) => page.getByRole('radio', { name, exact: true });

async function play(page: Page, world: World, path: string): Promise<void> {
  await offerSources(world, { Release: path });
  await pressPlay(page, FILM);
  await sourceRow(page, 'Release').click();
  await expectPlaying(page);
}

async function reopen(page: Page): Promise<void> {
  await pressControl(page, 'Close player');
  await sourceRow(page, 'Release').click();
  await expectPlaying(page);
}

/** Picks a subtitle. The panel lists one language at a time, so `language` is first selected in the panel's menu. */
async function pick(page: Page, row: string, language?: string): Promise<void> {
  await pressControl(page, 'Subtitles');
  if (language) {
    await button(page, /^Language: /).click();
    // Back closes only the menu.
    await page.goBack();
    await expect(radio(page, new RegExp(`^${language} \\d`))).toBeHidden();
    await button(page, /^Language: /).click();
    await radio(page, new RegExp(`^${language} \\d`)).click();
  }
  await radio(page, new RegExp(`^${row} `)).click();
  await expect(page.getByRole('dialog')).toBeHidden();
}

test('the film and its subtitle stay visible while the timing is adjusted', async ({ page, world }) => {
  await enterAsGuest(page);
  await play(page, world, WITHOUT_TEXT);
  await pauseAt(page, 18);
  for (const viewport of [
    { width: 412, height: 915 },
    { width: 1280, height: 800 },
  ]) {
    await page.setViewportSize(viewport);
    await pressControl(page, 'Subtitles');
    const panel = page.getByRole('dialog', { name: 'Subtitles' });
    await radio(page, 'Timing').click();
    await expect(bottomText(page)).toBeInViewport();
    // The subtitle is excluded from the browser's translation.
    await expect(bottomText(page)).toHaveJSProperty('translate', false);
    await expect(async () => {
      const [line, cover] = await Promise.all([bottomText(page).boundingBox(), panel.boundingBox()]);
      const isBeside = line && cover && line.x + line.width <= cover.x;
      const isBelow = line && cover && line.y >= cover.y + cover.height;
      expect(isBeside || isBelow).toBe(true);
    }).toPass();
    await page.keyboard.press('Escape');
    await expect(panel).toBeHidden();
  }
});

test('while the timing is adjusted, Space controls the film after a click, and the panel after Tab', async ({
  page,
  world,
}) => {
  await enterAsGuest(page);
  await play(page, world, WITHOUT_TEXT);
  await pauseAt(page, 18);
  await pressControl(page, 'Subtitles');
  await radio(page, 'Timing').click();
  await button(page, 'Reset').click();
  await page.keyboard.press('Space');
  await expect.poll(async () => (await videoState(page)).paused).toBe(false);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await expect(page.getByRole('dialog').getByRole('status')).toHaveText('+0.1s');
});

test('a bitmap subtitle switches to the engine that can render it, at the same position', async ({ page, world }) => {
  await hostFilms(await makeFilms(), async ({ address }) => {
    await enterAsGuest(page);
    const streams = [{ name: 'Test', title: 'Release', url: `${address}/films/rareKeyFrames.mkv` }];
    await planSample(world, { path: '/cinemeta/stream/', body: { streams }, times: 100 });
    await pressPlay(page, FILM);
    await sourceRow(page, 'Release').click();
    await expectPlaying(page);
    await pauseAt(page, 5);
    await expect(page.getByText(ENGINES.exo, { exact: true })).toBeVisible();
    await expect.poll(() => hasBitmapSubtitle(page)).toBe(false);
    await pick(page, 'English Embedded');
    await expect(page.getByText(ENGINES.mpv, { exact: true })).toBeVisible();
    await expect.poll(() => hasBitmapSubtitle(page)).toBe(true);
    expect(await shownSeconds(page)).toBe(5);
  });
});

test('"no subtitles" and German audio are kept for another source, and for a resumed episode', async ({
  page,
  world,
}) => {
  await hostFilms(await makeFilms(), async ({ address }) => {
    const account = await backendClient(world.backend).createAccount();
    const [series] = await sampleTitles(world, SERIES);
    await account.request('POST', '/user/history', {
      imdbId: series!.imdbId,
      title: SERIES,
      mediaType: 'series',
      profileId: account.profileId,
      season: 1,
      episode: 2,
      currentTime: 9,
      progressSeconds: 9,
      durationSeconds: 90,
      clientUpdatedAt: new Date().toISOString(),
    });
    await signIn(page, account);
    const streams = ['first', 'second'].map((title) => ({ name: 'Test', title, url: `${address}/${title}/film.mkv` }));
    await planSample(world, { path: '/cinemeta/stream/', body: { streams }, times: 100 });
    await button(page, new RegExp(`^${SERIES} \\d{4}`))
      .first()
      .click();
    await button(page, /^S1 · E1 /).click();
    await sourceRow(page, 'first').click();
    await expectPlaying(page);
    await pauseAt(page, 3);
    const subtitles = page.getByRole('switch', { name: 'Subtitles on' });
    await pressControl(page, 'Subtitles');
    await subtitles.click();
    await expect(subtitles).not.toBeChecked();
    await page.keyboard.press('Escape');
    await pressControl(page, 'Audio');
    await radio(page, /^German/).click();
    await expect(page.getByRole('dialog')).toBeHidden();

    const expectSameTracks = async () => {
      await expect(page.getByRole('dialog')).toBeHidden();
      await pressControl(page, 'Audio');
      await expect(radio(page, /^German/)).toBeChecked();
      await page.keyboard.press('Escape');
      await pressControl(page, 'Subtitles');
      await expect(subtitles).not.toBeChecked();
      await page.keyboard.press('Escape');
    };
    await pressControl(page, 'Change source');
    await page.getByRole('dialog').getByTestId('source-row').filter({ hasText: 'second' }).click();
    await expectSameTracks();

    await pressControl(page, 'Episodes');
    await page
      .getByRole('dialog')
      .getByRole('button', { name: /S1 · E2 / })
      .click();
    await sourceRow(page, 'first').click();
    await expectPlaying(page);
    expect(await shownSeconds(page)).toBeGreaterThanOrEqual(9);
    await expectSameTracks();
  });
});

test("an episode opened from its series' page starts with the audio chosen for another one", async ({
  page,
  world,
}) => {
  await enterAsGuest(page);
  await offerSources(world, { Release: WITH_TEXT });
  await openTitle(page, SERIES);
  const french = radio(page, /^French/);
  const openAudioOf = async (episode: RegExp) => {
    await press(page, episode);
    await sourceRow(page, 'Release').click();
    await expectPlaying(page);
    await pressControl(page, 'Audio');
  };
  await openAudioOf(/^S1 · E1 /);
  await french.click();
  await pauseAt(page, 20);
  await pressControl(page, 'Close player');
  await press(page, 'Back');
  await openAudioOf(/^S1 · E2 /);
  await expect(french).toBeChecked();
});

for (const [engine, badge] of Object.entries(ENGINES)) {
  test(`${engine}: an add-on's subtitle is selected automatically; another one and its offset are restored next time`, async ({
    page,
    world,
  }) => {
    await enterAsGuest(page);
    await chooseEngine(page, engine);
    await play(page, world, WITHOUT_TEXT);
    await pauseAt(page, 18);
    await expect(page.getByText(badge, { exact: true })).toBeVisible();
    await expect(bottomText(page)).toHaveText('That is why there are so many.');

    const french = 'C’est pour ça qu’il y en a tant.';
    await pick(page, 'French · SRT', 'French');
    await expect(bottomText(page)).toHaveText(french);
    await pressControl(page, 'Subtitles');
    await radio(page, 'Timing').click();
    await button(page, '+1s').click();
    await expect(bottomText(page)).toBeHidden();
    await page.keyboard.press('Escape');
    await expect(page.getByRole('dialog')).toBeHidden();

    await reopen(page);
    await pauseAt(page, 19);
    await expect(bottomText(page)).toHaveText(french);
    await pauseAt(page, 18);
    await expect(bottomText(page)).toBeHidden();
  });

  test(`${engine}: a late subtitle is aligned with the film's own, and Undo reverts it`, async ({ page, world }) => {
    test.slow();
    await enterAsGuest(page);
    await chooseEngine(page, engine);
    await play(page, world, WITH_TEXT);
    await pauseAt(page, 32);
    const due = 'And behind it, somebody with a lamp.';
    await expect(bottomText(page)).toHaveText(due);

    await pick(page, 'English · SRT, 3 seconds late');
    await expect(page.getByText('Subtitle timing adjusted')).toBeVisible();
    await expect(bottomText(page)).toHaveText(due);
    await button(page, 'Undo subtitle timing adjustment').click();
    await expect(bottomText(page)).toHaveText('There is always one more hill.');
  });

  test(`${engine}: larger yellow subtitles show in the preview and the player, and are saved to the account`, async ({
    page,
    world,
  }) => {
    const account = await backendClient(world.backend).createAccount();
    const stored = async () => (await account.request('GET', `/sync/settings?profileId=${account.profileId}`)).settings;
    const yellow = 'rgb(255, 255, 0)';
    const fontPx = (text: string) =>
      page.getByText(text).evaluate((line) => parseFloat(getComputedStyle(line).fontSize));
    await page.setViewportSize({ width: 412, height: 915 });
    await signIn(page, account);
    await openSettings(page, 'Subtitles', 'Subtitle appearance');
    const sample = 'This is how your subtitles will look.';
    const usualPx = await fontPx(sample);

    const size = page.getByRole('slider', { name: 'Size' });
    await size.tap();
    await expect(size).toHaveAttribute('aria-valuetext', '125%');
    for (const [key, text] of [
      ['End', '200%'],
      ['PageDown', '185%'],
      ['Home', '50%'],
      ['PageUp', '65%'],
    ] as const) {
      await size.press(key);
      await expect(size).toHaveAttribute('aria-valuetext', text);
    }
    await size.tap();
    await size.press('ArrowRight');
    await radio(page, 'Yellow').click();
    await expect(page.getByText(sample)).toHaveCSS('color', yellow);
    expect((await fontPx(sample)) / usualPx).toBeCloseTo(1.3, 1);
    await expectAccessible(page);
    await expect.poll(stored).toMatchObject({
      subtitleAppearance: { textColor: '#FFFF00' },
      subtitleLayout: { phone: { sizePercent: 130 } },
    });

    await page.setViewportSize({ width: 915, height: 412 });
    await chooseEngine(page, engine, account.profileId);
    await play(page, world, WITHOUT_TEXT);
    await pauseAt(page, 18);
    await expect(page.getByText(badge, { exact: true })).toBeVisible();
    const line = 'That is why there are so many.';
    await expect(page.getByText(line)).toHaveCSS('color', yellow);
    expect(await fontPx(line)).toBeCloseTo(0.0533 * 412 * 1.3, 1);

    // In the player, dragging the subtitle up moves it, here by a tenth of the video's height.
    await pressControl(page, 'Subtitles');
    await radio(page, 'Style').click();
    const height = page.getByRole('slider', { name: 'Height above bottom' });
    const raised = Math.round(Number(await height.getAttribute('aria-valuenow')) + 10);
    await page.mouse.move(200, 250);
    await page.mouse.down();
    await page.mouse.move(200, 209, { steps: 6 });
    await expect(page.getByText(`Height above bottom ${raised}%`)).toBeVisible();
    await page.mouse.up();
    await expect
      .poll(stored)
      .toMatchObject({ subtitleLayout: { phone: { sizePercent: 130, positionPercent: raised } } });
  });
}

test('if an add-on refuses its subtitles, those of the next one show', async ({ page, world }) => {
  const next = { id: 'test.next', name: 'Next', types: ['movie'], resources: ['subtitles'], catalogs: [] };
  const subtitles = [{ id: '1', lang: 'eng', url: `${world.samples}/next/eng.srt` }];
  const text = '1\n00:00:00,000 --> 00:59:00,000\nFrom the next add-on.';
  await planSample(world, { path: '/next/manifest.json', body: next, times: 100 });
  await planSample(world, { path: '/next/subtitles/', body: { subtitles }, times: 100 });
  await planSample(world, { path: '/next/eng.srt', body: text });
  await planSample(world, { path: '/subtitle-files/', status: 406, times: 100 });
  const links = ['subtitles', 'next'].map((addon) => `${world.samples}/${addon}/manifest.json`);
  await signIn(page, await accountWithAddons(world.backend, links));
  await play(page, world, WITHOUT_TEXT);
  await expect(bottomText(page)).toHaveText('From the next add-on.');
});

test("a zip bomb doesn't stop the film, markup in a cue shows as text, and a long cue is fully visible", async ({
  page,
  world,
}) => {
  const files: Record<string, Uint8Array | string> = {
    '/Bomb': zipSync({ 'film.srt': new Uint8Array(6_000_000) }),
    '/Markup': `00:00,0 --> 59:00,0\n<img src=x><b>Bold</b> &lt;img src=x&gt;${'\nmore'.repeat(15)}\n\n00:00,0 --> 59:00,0\n{\\an8}هل المفتاح معك؟`,
  };
  const host = createServer(({ url = '' }, response) => response.end(files[url])).listen(0, '127.0.0.1');
  await once(host, 'listening');
  const origin = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
  const subtitles = Object.keys(files).map((path) => ({ url: origin + path, lang: 'eng', label: path.slice(1) }));
  await planSample(world, { path: '/subtitles/subtitles/', body: { subtitles } });
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  try {
    await enterAsGuest(page);
    const bombAsked = once(host, 'request');
    await play(page, world, WITHOUT_TEXT);
    await bombAsked;
    await expectPlaying(page);
    // The next subtitle file replaces the unreadable one.
    await expect(bottomText(page)).toContainText('Bold <img src=x>');
    await expect(bottomText(page).locator('img, b')).toHaveCount(0);
    await expect(page.getByTestId('subtitle-top').getByText('هل المفتاح معك؟')).toHaveCSS('direction', 'rtl');
    // In portrait, the long cue is fully visible, since it can use the space above and below the video.
    await page.setViewportSize({ width: 412, height: 915 });
    await expect(bottomText(page).getByText('Bold').last()).toBeInViewport({ ratio: 1 });
    expect(errors).toEqual([]);
  } finally {
    host.close().closeAllConnections();
  }
});
