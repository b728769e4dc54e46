import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from './backend';
import { expect, test } from './kinzo';

async function openAccountPage(page: Page, { profileId, email, password }: AccountDevice): Promise<void> {
  await page.goto(`/dev.html?page=account&profile=${profileId}`);
  await page.getByLabel('E-mail').fill(email);
  await page.getByLabel('Password').fill(password);
  await page.getByRole('button', { name: 'Sign in' }).click();
  await expect(page.getByText('The account has told its settings')).toBeVisible();
}

test('with the backend down the account and its settings are there at once, the session when it is back', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await openAccountPage(page, account);
  await page.getByLabel('autoPlay').click();
  await expect
    .poll(async () => (await account.ask('GET', `/sync/settings?profileId=${account.profileId}`)).settings?.autoPlay)
    .toBe(true);

  await backend.planAnswer({ path: '/*', status: 503, times: 1000 });
  await page.reload();
  await expect(page.getByRole('heading', { name: account.user.username })).toBeVisible();
  await expect(page.getByLabel('autoPlay')).toBeChecked();
  await expect(page.getByText('Without a session')).toBeVisible();
  await backend.reset();
  await expect(page.getByText('With a session')).toBeVisible();
  await expect(page.getByText('The account has told its settings')).toBeVisible();
});

test('a session that was ended elsewhere leaves nothing of the account', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await openAccountPage(page, account);
  await backend.endSessions(account.email);
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Signed out' })).toBeVisible();
  await page.goto('/dev.html?page=device');
  await expect(page.getByText('kinzo.sync.deviceId')).toBeVisible();
  await expect(page.getByText(account.profileId)).toHaveCount(0);
});

test('whoever switched reports off is not reported, after a restart either', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await openAccountPage(page, account);
  await page.getByLabel('errorReportingEnabled').click();
  await backend.reset();
  await page.getByRole('button', { name: 'Fail' }).click();
  await page.reload();
  await page.getByRole('button', { name: 'Fail' }).click();
  await page.getByLabel('errorReportingEnabled').click();
  await page.getByLabel('E-mail').fill(account.email);
  await page.getByRole('button', { name: 'Fail' }).click();
  await expect.poll(() => backend.telemetry()).toHaveLength(1);
  const [report] = await backend.telemetry();
  expect(report?.body).toMatchObject({ category: 'crash', errorType: 'uncaught', message: 'Failed for <email>' });
});
