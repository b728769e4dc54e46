// Takes the README's picture from the running app: npm run picture
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findProgram } from '../server/findProgram.mjs';
import { buildPage } from './build.mjs';
import { requirePrograms, root } from './prepare.mjs';
import { startServices } from './services.mjs';

requirePrograms(['chromium', 'ffmpeg']);
const { chromium } = await import('@playwright/test');
const home = mkdtempSync(join(tmpdir(), 'kinzo-picture-'));
const dist = join(home, 'page');
await buildPage(dist);
const kinzo = await startServices({ anyPort: true, env: { KINZO_DIST: dist, KINZO_HOME: home, KINZO_TEST: '1' } });
const browser = await chromium.launch({ executablePath: findProgram('chromium') });
try {
  const page = await browser.newPage({ viewport: { width: 412, height: 915 }, deviceScaleFactor: 2, hasTouch: true });
  await page.goto(kinzo.app);
  await page.getByRole('button', { name: 'Continue without account' }).click();
  // Until nothing loads and nothing moves any more.
  await page.waitForLoadState('networkidle');
  await page.waitForTimeout(3000);
  mkdirSync(join(root, 'docs'), { recursive: true });
  await page.screenshot({ path: join(root, 'docs', 'kinzo.jpg'), type: 'jpeg', quality: 82 });
} finally {
  await browser.close();
  await kinzo.stop();
  rmSync(home, { recursive: true, force: true });
}
