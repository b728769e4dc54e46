import type { Page } from '@playwright/test';
import type { AccountDevice } from '../backend';
import type { World } from '../kinzo';
import { planSample } from '../samples';
import { accountWithAddons } from './addonsPage';
import { signIn } from './enter';

/** Signs in to a new account with only these sample add-ons and settings. */
export async function enterWith(
  page: Page,
  world: World,
  paths: string[],
  settings: object = {},
): Promise<AccountDevice> {
  const links = paths.map((path) => `${world.samples}/${path}/manifest.json`);
  const account = await accountWithAddons(world.backend, links);
  await account.request('POST', '/sync/settings', { profileId: account.profileId, settings });
  await signIn(page, account);
  return account;
}

/** Plans a sample add-on's next stream responses. */
export async function planStreams(world: World, addon: string, result: object): Promise<void> {
  await planSample(world, { path: `/${addon}/stream/`, ...result });
}
