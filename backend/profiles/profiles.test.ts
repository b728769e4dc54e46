import { expect, test } from 'vitest';
import type { AccountDevice } from '../../tests/backend';
import { startTestBackend } from '../testBackend';

const { client } = await startTestBackend();

test('after a restore from a backup, a chosen theme is newer than all themes from before', async () => {
  const choose = async ({ request }: AccountDevice, themeId: string): Promise<number> =>
    (await request('PATCH', '/profiles/theme', { themeId })).data.theme.revision;
  const phone = await client.createAccount();
  await choose(phone, 'aurora');
  const revision = await choose(phone, 'ember');
  // Like the phone's account in a backup from before the first change.
  const restored = await client.createAccount();
  expect(await choose(restored, 'nimbo')).toBeGreaterThan(revision);
});
