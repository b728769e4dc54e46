import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { settingsFor } from '../../samples/addresses';
import { startServices } from '../../scripts/services.mjs';
import { type OwnCompanion, startCompanion } from '../hosts/ownCompanion';
import { expect, test } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { button } from '../pages/locators';

test("the first screen uses the app's font, and a shared link is removed from the URL", async ({ page, baseURL }) => {
  await page.goto('/party/ABC123');
  await expect(page.getByRole('button', { name: 'Continue without account' })).toBeVisible();
  await expect(page.getByRole('img', { name: 'Kinzo' }).first()).toBeVisible();
  const fonts = () => page.evaluate(() => [...document.fonts].map(({ family, status }) => `${family} ${status}`));
  await expect.poll(fonts).toContain('Figtree loaded');
  await expect(page).toHaveURL(`${baseURL}/`);
});

test('"localhost" leads to the data at 127.0.0.1, unless it has data of its own', async ({ page, world }) => {
  const localhost = world.app.replace('127.0.0.1', 'localhost');
  await enterAsGuest(page);
  await page.goto(`${localhost}/add/ABCD-2345`);
  await expect(page.getByText('Friends need a Kinzo account.')).toBeVisible();
  await expect(page).toHaveURL(`${world.app}/`);
  await page.goto(`${localhost}/dev.html?page=device`);
  await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
  await page.goto(localhost);
  await expect(button(page, 'Continue without account')).toBeVisible();
  await expect(page).toHaveURL(`${localhost}/`);
});

test('an old browser says which ones are new enough', async ({ page }) => {
  await page.addInitScript(() => Reflect.deleteProperty(URL, 'canParse'));
  await page.goto('/');
  await expect(page.getByText('Kinzo needs a newer browser')).toBeVisible();
});

test('npm start uses the next free port, and Ctrl-C stops all its processes', async ({ baseURL }) => {
  const home = await mkdtemp(join(tmpdir(), 'kinzo-start-'));
  const taken = new URL(baseURL).port;
  const starter = spawn(process.execPath, ['scripts/start.mjs'], {
    env: { ...process.env, KINZO_PORT: taken, KINZO_HOME: home, KINZO_TEST: '1' },
  });
  const ended = new Promise((resolve) => starter.once('exit', resolve));
  let output = '';
  for await (const text of starter.stdout) {
    output += text;
    if (output.includes('Ctrl-C')) break;
  }
  const addresses = output.match(/http:\/\/127\.0\.0\.1:\d+/g) ?? [];
  expect(addresses).toHaveLength(3);
  expect(output).toContain(`Port ${taken} is in use.`);
  expect(await (await fetch(addresses[0]!)).text()).toContain('<title>Kinzo</title>');
  starter.kill('SIGINT');
  expect(await ended).toBe(0);
  for (const address of addresses) await expect(fetch(address)).rejects.toThrow('fetch failed');
  await rm(home, { recursive: true, force: true });
});

test('the default add-ons use the addresses set at each start', async ({ page, world }) => {
  test.slow(true, 'four starts');
  const env = { KINZO_HOME: await mkdtemp(join(tmpdir(), 'kinzo-start-')), KINZO_TEST: '1' };
  const other = await startServices({ anyPort: true, env });
  const row = (name: RegExp) => expect(page.getByRole('heading', { name, level: 2 }).first()).toBeVisible();
  const requested = new Set<string>();
  page.on('request', (request) => {
    const [addon] = /http:[^"]*?(?=\/catalog\/)/.exec(request.postData() ?? '') ?? [];
    if (addon) requested.add(addon);
  });
  let companion: OwnCompanion | undefined;
  const stop = () => companion?.child.kill() && once(companion.child, 'exit');
  // Keeps the port, since the browser stores a page's data by its address.
  async function startWith(settings: Record<string, string>): Promise<void> {
    await page.goto('about:blank');
    await stop();
    const port = companion ? new URL(companion.address).port : '0';
    const launchSettings = JSON.stringify({ ...settings, API_BASE_URL: world.backend });
    companion = await startCompanion({ ...env, KINZO_PORT: port, KINZO_LAUNCH_SETTINGS: launchSettings });
    requested.clear();
    await page.goto(companion.address);
  }
  try {
    await startWith(settingsFor(world.samples));
    await page.getByRole('button', { name: 'Continue without account' }).click();
    await row(/^Popular Movies/);

    await startWith(settingsFor(other.samples));
    await row(/^Popular Movies/);
    expect([...requested]).toEqual([`${other.samples}/cinemeta`]);

    await startWith({ CINEMETA_BASE_URL: `${world.samples}/lantern` });
    await row(/^New This Week/);

    await startWith(settingsFor(world.samples));
    await row(/^Popular Movies/);
    expect([...requested]).toEqual([`${world.samples}/cinemeta`]);
  } finally {
    await Promise.all([stop(), other.stop()]);
    await rm(env.KINZO_HOME, { recursive: true, force: true });
  }
});
