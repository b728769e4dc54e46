import type { Page } from '@playwright/test';
import { expect } from '../kinzo';
import type { SampleServer } from '../mediaServers';
import { button, field, openTab } from './locators';
import { openSettings } from './settingsPage';

export const expectStatus = (page: Page, status: string) =>
  expect(page.getByRole('status').filter({ hasText: status })).toBeVisible();

export async function enterAddress(page: Page, address: string): Promise<void> {
  await field(page, 'Server address').fill(address);
  await button(page, 'Continue').click();
}

/** Starts on the Connections page and ends on the server's page. */
export async function linkFromConnections(page: Page, server: SampleServer): Promise<void> {
  await button(page, server.flavor === 'emby' ? 'Connect an Emby server' : 'Connect a Jellyfin server').click();
  await enterAddress(page, server.address);
  if (server.flavor === 'emby') await button(page, server.userName).click();
  else await field(page, 'User name').fill(server.userName);
  await field(page, 'Password').fill(server.password);
  await button(page, 'Sign in').click();
  await expectStatus(page, 'Online');
}

/** Starts from any tab and ends on Home. */
export async function linkServer(page: Page, server: SampleServer): Promise<void> {
  await openSettings(page, 'Connections');
  await linkFromConnections(page, server);
  await openTab(page, 'Home');
}
