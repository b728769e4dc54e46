import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from './backend';
import { signIn } from './enter';
import type { World } from './kinzo';
import { planSample } from './samples';

/** Signs in to a new account that has these sample add-ons alone, and these settings. */
export async function enterWith(
  page: Page,
  world: World,
  paths: string[],
  settings: object = {},
): Promise<AccountDevice> {
  const account = await backendClient(world.backend).createAccount();
  const addons = await Promise.all(
    paths.map(async (path) => {
      const manifestUrl = `${world.samples}/${path}/manifest.json`;
      const manifest = await (await fetch(manifestUrl)).json();
      return { id: manifest.id, manifestUrl, manifest, enabled: true };
    }),
  );
  await account.ask('PUT', '/sync/addons', { addons });
  await account.ask('POST', '/sync/settings', { profileId: account.profileId, settings });
  await signIn(page, account);
  return account;
}

/** What a sample add-on answers to the next searches for sources. */
export async function planStreams(world: World, addon: string, answer: object): Promise<void> {
  await planSample(world, { path: `/${addon}/stream/`, ...answer });
}
