import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDatabase } from '../store/database';
import { startTestBackend } from '../testBackend';

const { client } = await startTestBackend();

const REPORT = {
  kind: 'bug',
  title: 'No sound',
  text: 'After a seek it is silent.',
  platforms: ['phone'],
  contact: 'me@example.org',
};

test('a report is read only with its receipt on its device, or by its account', async () => {
  const asGuest = async (device: string, path: string, body: object) =>
    (await client.call('POST', path, body, { 'X-Device-Id': device })).body.data;
  const { id, receipt } = await asGuest('one', '/feedback', REPORT);
  const read = async (device: string, token: string) =>
    (await asGuest(device, '/feedback/status', { receipts: [token] })).items;
  expect(await read('one', receipt)).toMatchObject([{ id, status: 'new' }]);
  expect(await read('two', receipt)).toEqual([]);
  expect(await read('one', 'a'.repeat(43))).toEqual([]);

  const [sender, stranger] = await Promise.all([client.createAccount(), client.createAccount()]);
  await sender.request('POST', '/feedback', REPORT);
  expect((await (await sender.addDevice()).request('POST', '/feedback/status')).data.items).toHaveLength(1);
  expect((await stranger.request('POST', '/feedback/status')).data.items).toEqual([]);
});

test('a form that is sent again after a missed response is stored once, in its latest version', async () => {
  const account = await client.createAccount();
  const send = async (form: string, text: string) =>
    (
      await account.call(
        'POST',
        '/feedback',
        { ...REPORT, kind: 'idea', title: 'Looks', text },
        { 'X-Kinzo-Request': form },
      )
    ).body.data;
  await send('form-1', 'More colours for captions.');
  const { receipt } = await send('form-1', 'More colours for subtitles.');
  await send('form-2', 'A dark theme for the night.');
  const { items } = (await client.call('GET', '/board?q=looks')).body.data;
  expect(items.map(({ details }: { details: string }) => details)).toEqual([
    'A dark theme for the night.',
    'More colours for subtitles.',
  ]);
  expect((await account.request('POST', '/feedback/status', { receipts: [receipt] })).data.items).toHaveLength(2);
});

test('the board lists ideas without their sender, and counts one vote for each account', async () => {
  const account = await client.createAccount();
  await account.request('POST', '/feedback', REPORT);
  const { id } = (await account.request('POST', '/feedback', { ...REPORT, kind: 'idea' })).data;
  const { items } = (await client.call('GET', '/board?tab=all&q=SOUND')).body.data;
  expect(items).toMatchObject([{ id }]);
  expect(JSON.stringify(items)).not.toMatch(new RegExp(`me@example|${account.user.id}`));
  const path = `/board/${id}/vote`;
  expect((await client.call('POST', path, { value: 1 })).status).toBe(401);
  await account.request('POST', path, { value: 1 });
  expect((await account.request('POST', path, { value: -1 })).data).toEqual({ votes: 0, downvotes: 1, myVote: -1 });
  expect((await account.request('DELETE', path)).data).toEqual({ votes: 0, downvotes: 0, myVote: 0 });
});

test('screenshots are stored as files, and those of strangers never exceed their limit', async () => {
  const home = mkdtempSync(join(tmpdir(), 'kinzo-screenshots-'));
  const [path, journal, screenshotsFolder] = [
    join(home, 'data.db'),
    join(home, 'data.jsonl'),
    join(home, 'screenshots'),
  ];
  const screenshot = { mime: 'image/png', data: Buffer.alloc(2 * 1024 * 1024, 'old').toString('base64') };
  const old = { id: 'old', sent: { ...REPORT, screenshot }, accountId: null, receiptPrint: 'x', status: 'new' };
  appendFileSync(journal, `${JSON.stringify([['feedbackReports', 'everyone', 'old', old]])}\n`);

  const { backend, client: own } = await startTestBackend({
    database: await openDatabase(path, journal),
    screenshotsFolder,
    publicUrl: 'https://kinzo.example',
  });
  onTestFinished(() => rmSync(home, { recursive: true }));
  expect(readdirSync(screenshotsFolder)).toEqual(['old.png']);
  expect(readFileSync(join(screenshotsFolder, 'old.png'), 'utf8')).toMatch(/^oldold/);
  const account = await own.createAccount();
  const { id } = (await account.request('POST', '/feedback', { ...REPORT, screenshot })).data;
  for (let sent = 0; sent < 17; sent++) {
    const stranger = { 'X-Device-Id': String(sent), 'X-Forwarded-For': `2001:db8:0:${sent}::1` };
    expect((await own.call('POST', '/feedback', { ...REPORT, screenshot }, stranger)).status).toBe(200);
  }
  const kept = readdirSync(screenshotsFolder);
  expect(kept).toHaveLength(16);
  expect(kept).toContain(`${id}.png`);
  expect(kept).not.toContain('old.png');
  await backend.close();
  expect(statSync(path).size).toBeLessThan(100_000);
});
