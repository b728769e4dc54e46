import { once } from 'node:events';
import { cp, writeFile } from 'node:fs/promises';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Device } from '../../src/dev/DevicePage';
import { startCompanion } from '../hosts/ownCompanion';
import { expect, test } from '../kinzo';

declare const device: Device;

async function startHost(respond: RequestListener): Promise<{ server: Server; address: string }> {
  const server = createServer(respond);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return { server, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test("another site in the same browser can't access the companion", async ({ page, world }) => {
  const { server, address } = await startHost((_request, response) => {
    response.setHeader('content-type', 'text/html').end('<iframe name="inner"></iframe><form method="post"></form>');
  });
  await page.goto(address);
  const seen = await page.evaluate(async (app) => {
    const settled = <T>(wait: (yes: (value: T) => void) => void) => new Promise<T>(wait);
    const read = await fetch(app).then(
      (response) => response.text(),
      () => 'refused',
    );
    const sent = await fetch(`${app}/device/x/http`, { method: 'POST', mode: 'no-cors', body: '{}' }).then(
      (response) => response.type,
      () => 'refused',
    );
    const load = (tag: 'img' | 'script', path: string) =>
      settled<string>((yes) => {
        const element = document.createElement(tag);
        element.onload = () => yes('loaded');
        element.onerror = () => yes('refused');
        element.src = app + path;
        document.body.append(element);
      });
    const socket = settled<string>((yes) => {
      const wire = new WebSocket(app.replace('http', 'ws'));
      wire.onopen = () => yes('open');
      wire.onerror = () => yes('refused');
    });
    return { read, sent, image: await load('img', '/'), script: await load('script', '/'), socket: await socket };
  }, world.app);
  // An opaque response can't be read, and the companion refused the request anyway.
  expect(seen).toEqual({ read: 'refused', sent: 'opaque', image: 'refused', script: 'refused', socket: 'refused' });

  const posted = page.waitForResponse((response) => response.url().startsWith(world.app));
  await page.evaluate((app) => {
    const form = document.forms[0]!;
    form.action = `${app}/device/x/http`;
    form.submit();
  }, world.app);
  expect((await posted).status()).toBe(403);
  server.close();
});

test("a link with a host name in its path doesn't lead the app there", async ({ page, world }) => {
  const path = '//127.0.0.1:9/page';
  await page.route(/\/device\//, (route) => route.abort());
  const reloadRequest = page.waitForRequest(
    (request) => request.url().endsWith(path) && !request.isNavigationRequest(),
  );
  await page.goto(world.app + path);
  expect((await reloadRequest).url()).toBe(world.app + path);
});

test("many slow hosts don't delay other requests", async ({ page }) => {
  const { server, address } = await startHost((request, response) => {
    if (request.url === '/quick') response.end('quick');
  });
  await page.goto('/dev.html?page=requests');
  const slow = Array.from({ length: 12 }, (_, index) => `${address}/slow${index}`);
  await page.getByLabel('Addresses').fill([...slow, `${address}/quick`].join('\n'));
  await page.getByRole('button', { name: 'Ask' }).click();
  await expect(page.getByRole('listitem')).toHaveText('200 quick');
  server.closeAllConnections();
  server.close();
});

test('a page that can only reach its own address still works', async ({ page, world }) => {
  const { server, address } = await startHost((_request, response) => response.end('there'));
  await page.route(
    ({ hostname }) => hostname === '127.0.0.1',
    (route) => route.abort(),
  );
  await page.goto(`${world.app.replace('127.0.0.1', 'localhost')}/dev.html?page=requests`);
  for (const path of ['/first', '/second']) {
    await page.getByLabel('Addresses').fill(address + path);
    await page.getByRole('button', { name: 'Ask' }).click();
    await expect(page.getByRole('listitem')).toHaveText('200 there');
  }
  server.close();
});

test('a page keeps working after a restart of the companion', async ({ page }, info) => {
  const home = info.outputPath('home');
  const { server, address } = await startHost((_request, response) => response.end('there'));
  const first = await startCompanion({ KINZO_HOME: home, KINZO_PORT: '0' });
  await page.goto(`${first.address}/dev.html?page=requests`);
  await page.getByLabel('Addresses').fill(address);
  await page.getByRole('button', { name: 'Ask' }).click();
  await expect(page.getByRole('listitem')).toHaveText('200 there');

  first.child.kill('SIGKILL');
  await once(first.child, 'exit');
  const second = await startCompanion({ KINZO_HOME: home, KINZO_PORT: new URL(first.address).port });
  await page.getByLabel('Addresses').fill(`${address}/\n${address}/again`);
  await page.getByRole('button', { name: 'Ask' }).click();
  await expect(page.getByRole('listitem')).toHaveText(['200 there', '200 there']);
  second.child.kill();
  server.closeAllConnections();
  server.close();
});

test('a page reloads when the companion returns with other addresses or another version', async ({ page }, info) => {
  const env = { KINZO_HOME: info.outputPath('home'), KINZO_PORT: '0' };
  let companion = await startCompanion(env);
  await page.clock.install();
  await page.goto(`${companion.address}/dev.html?page=requests`);
  async function startAgainWith(changed: Record<string, string>, ask: () => Promise<unknown>): Promise<void> {
    companion.child.kill('SIGKILL');
    await once(companion.child, 'exit');
    companion = await startCompanion({ ...env, KINZO_PORT: new URL(companion.address).port, ...changed });
    const received = page.waitForResponse(/dev\.html$/);
    await ask();
    await received;
  }
  await page.getByLabel('Addresses').fill('http://anyone.test');
  let reloaded = page.waitForEvent('domcontentloaded');
  await startAgainWith({ WEBSITE_URL: 'http://site.test' }, () => page.getByRole('button', { name: 'Ask' }).click());
  await reloaded;

  await page.goto(`${companion.address}/dev.html?page=device`);
  const heading = page.getByRole('heading', { name: 'Device' });
  await heading.waitFor();
  const newer = info.outputPath('newer');
  // As after an update, the files of the previous version remain.
  await cp(process.env.KINZO_DIST!, newer, { recursive: true });
  await writeFile(join(newer, 'dev.html'), '<title>Newer</title><div id="root"></div>');
  const holds: [hold: () => void, release: () => void][] = [
    [
      () => device.nativeModules.KinzoSystemUi!.setPlayerImmersive(true),
      () => device.nativeModules.KinzoSystemUi!.setPlayerImmersive(false),
    ],
    [() => device.setInParty(true), () => device.setInParty(false)],
    [
      () => {
        document.body.appendChild(document.createElement('div')).ariaModal = 'true';
      },
      // Doesn't close the dialog: a required update reloads the page even while one is open.
      () => device.setUpdateRequired(true),
    ],
  ];
  await page.evaluate(holds[0]![0]);
  await startAgainWith({ WEBSITE_URL: 'http://site.test', KINZO_DIST: newer }, () =>
    page.evaluate(() => device.nativeModules.KinzoP2p!.available()),
  );
  for (const [index, [, release]] of holds.entries()) {
    await page.clock.runFor(3000);
    await expect(heading).toBeVisible();
    reloaded = page.waitForEvent('domcontentloaded');
    const next = holds[index + 1];
    if (next) await page.evaluate(next[0]);
    await page.evaluate(release);
  }
  await reloaded;
  await expect(page).toHaveTitle('Newer');
  companion.child.kill();
});
