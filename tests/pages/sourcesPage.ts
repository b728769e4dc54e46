import type { Page } from '@playwright/test';
import type { AccountDevice } from '../backend';
import type { World } from '../kinzo';
import { planSample } from '../samples';
import { accountWithAddons } from './addonsPage';
import { signIn } from './enter';

/** Signs in to a new account that has these sample add-ons alone, and these settings. */
export async function enterWith(
  page: Page,
  world: World,
  paths: string[],
  settings: object = {},
): Promise<AccountDevice> {
  const links = paths.map((path) => `${world.samples}/${path}/manifest.json`);
  const account = await accountWithAddons(world.backend, links);
  await account.ask('POST', '/sync/settings', { profileId: account.profileId, settings });
  await signIn(page, account);
  return account;
}

/** What a sample add-on answers to the next searches for sources. */
export async function planStreams(world: World, addon: string, result: object): Promise<void> {
  await planSample(world, { path: `/${addon}/stream/`, ...result });
}
