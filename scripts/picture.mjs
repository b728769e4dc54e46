// Takes the README's screenshots: npm run picture
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findProgram } from '../server/findProgram.mjs';
import { DISABLE_FEATURES_FLAG } from './browserArguments.mjs';
import { buildPage } from './build.mjs';
import { requirePrograms, root } from './prepare.mjs';
import { startServices } from './services.mjs';

await requirePrograms(['chromium', 'ffmpeg']);
const { chromium } = await import('@playwright/test');
const home = mkdtempSync(join(tmpdir(), 'kinzo-picture-'));
const dist = join(home, 'page');
await buildPage(dist);
const kinzo = await startServices({ anyPort: true, env: { KINZO_DIST: dist, KINZO_HOME: home, KINZO_TEST: '1' } });
const browser = await chromium.launch({ executablePath: findProgram('chromium'), args: [DISABLE_FEATURES_FLAG] });
try {
  const page = await browser.newPage({ viewport: { width: 412, height: 915 }, deviceScaleFactor: 2, hasTouch: true });
  page.setDefaultTimeout(120_000);
  // Uses touch, since a row shows arrows under a mouse pointer.
  const press = (name) => page.getByRole('button', { name }).first().tap();
  const take = (name) => page.screenshot({ path: join(root, 'docs', `${name}.jpg`), type: 'jpeg', quality: 82 });
  // Waits for images and animations.
  const settle = () => page.waitForTimeout(6000);

  await page.goto(kinzo.app);
  await press('Continue without account');
  await page
    .getByRole('button', { name: /View all in/ })
    .first()
    .waitFor();
  await settle();
  await take('home');

  await press(/^Kingdom of Embers/);
  await page.getByTestId('title-play-button').waitFor();
  await settle();
  await take('title');

  await page.getByTestId('title-play-button').tap();
  await page.getByTestId('source-row').first().tap();
  await page.setViewportSize({ width: 915, height: 412 });
  // The scene that the title's page shows.
  await page.waitForFunction(() => document.querySelector('video')?.currentTime > 20.4);
  await page.touchscreen.tap(450, 120);
  await page.waitForTimeout(700);
  await take('player');
} finally {
  await browser.close();
  await kinzo.stop();
  rmSync(home, { recursive: true, force: true });
}
