import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from '@playwright/test';
import { fetchChunkUrls } from '../../scripts/build.mjs';
import { backendClient } from '../backend';
import { disableTimeouts } from '../disableTimeouts';
import { expect, test } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { enterAsGuest, signIn } from '../pages/enter';
import { button, press } from '../pages/locators';
import { openSettings } from '../pages/settingsPage';

async function openFeedback(page: Page, row: RegExp) {
  await openSettings(page, 'About');
  await button(page, /^Feedback/).click();
  await button(page, row).click();
}

test('a report keeps its text after a failed submission, and its fix is announced once', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  test.slow();
  await page.clock.install();
  // The form's code loads before it is needed, since Kinzo may be off then.
  const code = page.waitForResponse((await fetchChunkUrls(world.app)).get('FeedbackOverlays')!);
  await enterAsGuest(page);
  await code;
  const picture = await page.screenshot();
  await openFeedback(page, /^Send feedback/);
  await page.getByRole('textbox', { name: 'Title' }).fill('Subtitles drift');
  await page.getByRole('textbox', { name: 'Details' }).pressSequentially('They run late\nafter a seek.');
  const chooser = page.waitForEvent('filechooser');
  await button(page, 'Add a screenshot').click();
  await (await chooser).setFiles({ name: 'screen.png', mimeType: 'image/png', buffer: picture });
  await expect(button(page, 'Remove screenshot')).toBeVisible();
  await expectAccessible(page);

  await page.route('**/http', (route) => route.abort());
  await button(page, 'Send').click();
  await expect(page.getByText("Couldn't reach Kinzo.")).toBeVisible();
  await page.unroute('**/http');
  await button(page, 'Close').click();
  await button(page, /^Send feedback/).click();
  await button(page, 'Send').click();
  await expect(page.getByText("Thanks, it's in.")).toBeVisible();

  const [report] = await backend.feedback();
  const { sent } = report!;
  expect(report!.picture.name).toMatch(/\.jpeg$/);
  expect(sent).toMatchObject({
    text: 'They run late\nafter a seek.',
    breadcrumbs: expect.arrayContaining(['screen Home']),
  });
  expect(JSON.stringify(sent)).not.toMatch(/https?:|127\.0\.0\.1/);

  await backend.answerFeedback(report!.id, {
    status: 'fixed',
    fixedIn: { phone: sent.appVersion },
    ownerNote: 'Good catch.',
  });
  const returnNextDay = async () => {
    await page.clock.fastForward('23:00:00');
    await page.reload();
  };
  const card = page.getByRole('heading', {
    name: 'Your report about "Subtitles drift" is fixed in this version. Thanks!',
  });
  await returnNextDay();
  await expect(card).toBeVisible();
  await button(page, 'OK').click();

  const checks = async () => (await backend.requests()).filter(({ path }) => path === '/feedback/status').length;
  await expect.poll(async () => (await backend.feedback())[0]?.acknowledged).toBe('fixed');
  const before = await checks();
  await returnNextDay();
  await expect.poll(checks).toBeGreaterThan(before);
  await openFeedback(page, /^My reports/);
  await expect(page.getByText(`Fixed in ${sent.appVersion}`)).toBeVisible();
  await expect(page.getByText('Kinzo: Good catch.')).toBeVisible();
  await button(page, 'Close').click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('a vote is stored, and a guest is asked to sign in', async ({ page, browser, world }) => {
  test.slow();
  const account = await backendClient(world.backend).createAccount();
  await account.request('POST', '/feedback', {
    kind: 'idea',
    title: 'A sleep timer',
    text: 'Stop playing after this episode.',
    platforms: ['phone'],
  });
  await signIn(page, account);
  await openFeedback(page, /^Ideas & bugs/);
  await button(page, 'Vote up, 0').click();
  await expectAccessible(page);
  await button(page, 'Close').click();
  await button(page, /^Ideas & bugs/).click();
  await button(page, /A sleep timer/).click();
  await expect(page.getByText('On Phone')).toBeVisible();
  await expect(button(page, 'Remove your up vote, 1')).toBeVisible();

  const guest = await browser.newPage({ baseURL: world.app });
  await enterAsGuest(guest);
  await openFeedback(guest, /^Ideas & bugs/);
  await button(guest, 'Vote up, 1').click();
  await expect(guest.getByText('Sign in to vote.')).toBeVisible();
  await guest.close();
});

test('unread replies are counted, and the form says that ideas are public', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  for (const title of ['Subtitles drift', 'Sound is late']) {
    await account.request('POST', '/feedback', { kind: 'bug', title, text: 'After every seek.', platforms: ['phone'] });
  }
  await page.clock.install();
  await signIn(page, account);
  // Leaves the page before replying, so that the app doesn't find the replies before its next start.
  await page.goto('about:blank');
  for (const { id } of await backend.feedback()) await backend.answerFeedback(id, { ownerNote: 'We are on it.' });
  await page.clock.fastForward('07:00:00');
  await page.goto('/');
  // The card shows one reply, so the other one stays unread.
  await button(page, 'OK').click();
  const tab = page.getByRole('tab', { name: /^Settings/ });
  await expect(tab).toContainText('1');
  await openFeedback(page, /^My reports, 1 new reply/);
  await button(page, 'Close').click();
  await expect(tab).not.toContainText('1');

  await button(page, /^Send feedback/).click();
  await page.getByRole('radio', { name: 'Idea' }).click();
  await expect(page.getByText(/^Ideas are public/)).toBeVisible();
  await press(page, 'More');
  const email = page.getByRole('textbox', { name: /^Email/ });
  await email.fill('me@example');
  await press(page, 'Close');
  await button(page, /^Send feedback/).click();
  await press(page, 'More');
  await expect(page.getByText("That email doesn't look right.")).toBeVisible();
  await email.pressSequentially('.org');
  await expect(email).toHaveValue('me@example.org');
});

const NOTES = '## New\n- [new][player] Faster start\n## Fixed\n- Subtitles stay in place';

test('a browser offers an update once, without an install button', async ({ page, world }) => {
  await backendClient(world.backend).setAppInfo({
    update: { hasUpdate: true, latestVersion: '9.0.0', notes: NOTES, downloadUrl: `${world.samples}/Kinzo.apk` },
  });
  await page.goto('/');
  await button(page, 'Continue without account').click();
  await expect(page.getByText('Faster start')).toBeVisible();
  await expect(button(page, 'Download & Install')).toHaveCount(0);
  await button(page, 'Later').click();
  await page.reload();
  await openSettings(page, 'About');
  await button(page, /^Update available/).click();
  await expect(page.getByRole('dialog', { name: 'Update Available' })).toHaveCount(1);
});

test('an update dialog waits until no other one is open', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  await backend.setAppInfo({ update: { hasUpdate: true, latestVersion: '9.0.0' } });
  // Disables the update check's timeout, which a busy machine could exceed.
  await disableTimeouts(page, 10_000);
  let respond = () => {};
  const responded = new Promise<void>((resolve) => {
    respond = resolve;
  });
  await page.route('**/http', async (route) => {
    if (route.request().postData()?.includes('/updates/check')) await responded;
    await route.continue();
  });
  await enterAsGuest(page);
  await openSettings(page, 'General', 'Theme');
  respond();
  await expect.poll(backend.requests).toContainEqual(expect.objectContaining({ path: '/updates/check', status: 200 }));
  await press(page, /^Ember\./);
  await expect(page.getByRole('alert'), 'long after the answer').toBeVisible();
  await expect(page.getByRole('dialog')).toHaveCount(1);
  await press(page, 'Close');
  await expect(page.getByRole('dialog', { name: 'Update Available' })).toBeVisible();
});

/** Simulates the installer and file system that a native app provides. */
function scriptInstaller() {
  let pieces: Uint8Array<ArrayBuffer>[] = [];
  const file = () => new Blob(pieces);
  const kinzoNativeModules = {
    KinzoDocuments: {
      folder: '/documents/',
      makeFolder: async () => {},
      size: async () => file().size,
      append: async (_path: string, bytes: Uint8Array<ArrayBuffer>) => pieces.push(bytes),
      async delete() {
        pieces = [];
      },
    },
    ApkInstaller: {
      install: async () => {},
      async sha256() {
        const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', await file().arrayBuffer()));
        return [...digest].map((byte) => byte.toString(16).padStart(2, '0')).join('');
      },
    },
  };
  Object.assign(globalThis, { kinzoNativeModules });
}

test('the installer rejects a damaged package and resumes an interrupted download', async ({ page, world }) => {
  const content = Buffer.alloc(2_000_000, 'kinzo-1');
  const ranges: (string | undefined)[] = [];
  let dropLine = () => {};
  const host = createServer(({ headers }, response) => {
    const turn = ranges.push(headers.range);
    const from = Number(/\d+/.exec(headers.range ?? '0'));
    response.writeHead(from ? 206 : 200, {
      'content-length': content.length - from,
      ...(from && { 'content-range': `bytes ${from}-${content.length - 1}/${content.length}` }),
    });
    if (turn === 1) response.end(Buffer.alloc(content.length));
    else if (turn === 2) {
      response.write(content.subarray(0, 1_000_000));
      dropLine = () => response.socket?.end();
    } else response.end(content.subarray(from));
  });
  await new Promise<void>((resolve) => host.listen(0, '127.0.0.1', resolve));
  const downloadUrl = `http://127.0.0.1:${(host.address() as AddressInfo).port}/Kinzo.apk`;
  const sha256 = createHash('sha256').update(content).digest('hex');
  await backendClient(world.backend).setAppInfo({
    update: { hasUpdate: true, latestVersion: '9.0.0', notes: NOTES, downloadUrl, sha256, size: content.length },
  });
  await page.addInitScript(scriptInstaller);
  await page.goto('/');
  await button(page, 'Continue without account').click();
  await expect(page.getByText('Subtitles stay in place')).toBeVisible();
  await expectAccessible(page);
  await button(page, 'Download & Install').click();
  await expect(page.getByText('Checksum mismatch.')).toBeVisible();
  await button(page, 'Download & Install').click();
  await expect(page.getByText(/^Downloading… [1-9]/)).toBeVisible();
  dropLine();
  await expect(page.getByText('Download complete. Installer launched')).toBeVisible();
  expect(ranges).toEqual([undefined, undefined, expect.stringMatching(/^bytes=\d+-$/)]);
  host.close();
});
