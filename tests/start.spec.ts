import { spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from './kinzo';

test('the first screen greets in the app font, and a shared link leaves the address', async ({ page, baseURL }) => {
  await page.goto('/party/ABC123');
  await expect(page.getByRole('button', { name: 'Continue without account' })).toBeVisible();
  await expect(page.getByRole('img', { name: 'Kinzo' }).first()).toBeVisible();
  const fonts = () => page.evaluate(() => [...document.fonts].map(({ family, status }) => `${family} ${status}`));
  await expect.poll(fonts).toContain('Figtree loaded');
  await expect(page).toHaveURL(`${baseURL}/`);
});

test('npm start takes the next free port, and Ctrl-C ends all that it started', async ({ baseURL }) => {
  const home = await mkdtemp(join(tmpdir(), 'kinzo-start-'));
  const taken = new URL(baseURL).port;
  const starter = spawn(process.execPath, ['scripts/start.mjs'], {
    env: { ...process.env, KINZO_PORT: taken, KINZO_HOME: home, KINZO_TEST: '1' },
  });
  const ended = new Promise((resolve) => starter.once('exit', resolve));
  let said = '';
  for await (const text of starter.stdout) {
    said += text;
    if (said.includes('Ctrl-C')) break;
  }
  const addresses = said.match(/http:\/\/127\.0\.0\.1:\d+/g) ?? [];
  expect(addresses).toHaveLength(3);
  expect(said).toContain(`Port ${taken} is taken.`);
  expect(await (await fetch(addresses[0]!)).text()).toContain('<title>Kinzo</title>');
  starter.kill('SIGINT');
  expect(await ended).toBe(0);
  for (const address of addresses) await expect(fetch(address)).rejects.toThrow('fetch failed');
  await rm(home, { recursive: true, force: true });
});
