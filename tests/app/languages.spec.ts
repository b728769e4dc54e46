import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { fetchChunkUrls } from '../../scripts/build.mjs';
import { startCompanion } from '../hosts/ownCompanion';
import { test as base, expect } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { openSettings, settingsRow } from '../pages/settingsPage';

/** Builds its own page, since the other journeys' page is English only. */
const test = base.extend({
  baseURL: [
    async ({ world }, use) => {
      const home = await mkdtemp(join(tmpdir(), 'kinzo-languages-'));
      const dist = join(home, 'page');
      await promisify(execFile)(process.execPath, ['node_modules/vite/bin/vite.js', 'build', '--outDir', dist], {
        env: { ...process.env, VITE_I18N_DEV: '1', KINZO_DEV_PAGES: '' },
      });
      const settings = {
        KINZO_HOME: home,
        KINZO_DIST: dist,
        KINZO_PORT: '0',
        KINZO_LAUNCH_SETTINGS: world.launchSettings,
      };
      const { address, child } = await startCompanion(settings);
      await use(address);
      child.kill();
      await once(child, 'exit');
      await rm(home, { recursive: true, force: true });
    },
    { scope: 'test', timeout: 180_000 },
  ],
});

test('Arabic mirrors the page, survives a restart, and loads no other language', async ({ page, baseURL }) => {
  const languages = (await readdir('src/i18n/catalogs')).map((file) => basename(file, '.json'));
  const files = await fetchChunkUrls(baseURL);
  const catalogs = new Map(['en-XA', 'ar-XB', ...languages].map((language) => [files.get(language), language]));
  const fetched = new Set<string | undefined>();
  page.on('request', (request) => fetched.add(catalogs.get(request.url())));

  async function expectArabic(): Promise<void> {
    const home = page.getByRole('tab', { name: 'الرئيسية' });
    await expect(home).toBeInViewport();
    expect((await home.boundingBox())?.x).toBeGreaterThan(300);
    await expect(page.locator('html')).toHaveAttribute('lang', 'ar');
  }

  await enterAsGuest(page);
  await openSettings(page, 'General');
  await settingsRow(page, 'Language').click();
  await page.getByRole('radio', { name: 'العربية' }).click();
  await expectArabic();

  await page.goto('/');
  await expectArabic();
  // A Latin title is aligned to the right, too.
  const name = page.getByRole('button', { name: /^The Quiet Machine / }).getByText('The Quiet Machine');
  await expect(name.first()).toHaveCSS('text-align', 'right');
  // A build with `VITE_I18N_DEV` also loads its two test languages, for a check at startup.
  expect([...fetched].filter(Boolean).sort()).toEqual(['ar', 'ar-XB', 'en-XA']);

  await test.step('in Greek, labels that shrink to fit a row stop changing', async () => {
    await page.getByRole('tab').last().click();
    await page.getByRole('button', { name: /^عام/ }).click();
    await page.getByRole('button', { name: /^اللغة/ }).click();
    await page.getByRole('radio', { name: 'Ελληνικά' }).click();
    await page.getByRole('tab', { name: 'Εξερεύνηση' }).click();
    await expect(page.getByRole('combobox')).toHaveCount(3);
  });
});
