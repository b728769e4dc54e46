import { expect, test, vi } from 'vitest';
import type { InstalledAddon } from '../addonTypes';
import { createConsentStore } from './consentStore';

const addon: InstalledAddon = { id: 'diary', manifestUrl: 'u', manifest: { id: 'diary' }, enabled: true, sortOrder: 0 };

function start() {
  const saved: [string, boolean][] = [];
  const world = { isAway: false, installFails: false, latency: 0 };
  const showMessage = vi.fn();
  const consents = createConsentStore({
    consents: {
      async fetchTrackingConsents() {
        const granted = saved.filter(([, consent]) => consent).map(([id]) => id);
        await new Promise((resolve) => setTimeout(resolve, world.latency));
        return new Set(['old', ...granted]);
      },
      async setTrackingConsent(id, consent) {
        if (world.isAway) throw new Error('away');
        saved.push([id, consent]);
      },
    },
    async installAddon() {
      if (world.installFails) throw new Error('away');
      return addon;
    },
    showMessage,
  });
  const events: string[] = [];
  const listener = { onInstalled: () => events.push('installed'), onInstallFailed: () => events.push('failed') };
  return { ...consents, saved, world, showMessage, events, listener, state: consents.store.getState };
}

test('an add-on is installed with consent, and stays installed if only saving the consent fails', async () => {
  const { askForConsent, install, change, listener, state, saved, world, events, showMessage } = start();
  world.installFails = true;
  askForConsent('u', addon.manifest);
  await install(listener);
  expect([state().pending, state().isInstalling]).toEqual([{ manifestUrl: 'u', manifest: addon.manifest }, false]);
  world.installFails = false;
  await install(listener);
  expect([events, saved, state().pending, [...state().known!]]).toEqual([
    ['failed', 'installed'],
    [['diary', true]],
    null,
    ['diary'],
  ]);
  await change(addon, false);
  world.isAway = true;
  await change(addon, true);
  expect([state().saving, state().known?.size]).toEqual([null, 0]);
  askForConsent('u', addon.manifest);
  await install(listener);
  expect([state().known?.size, events.length, showMessage.mock.calls.map(([title]) => title)]).toEqual([
    0,
    3,
    ['Could not save', 'Installed'],
  ]);
});

test('an outdated response is requested again, and one for a closed screen is ignored', async () => {
  const { load, change, state, world } = start();
  load()();
  world.latency = 10;
  load();
  await change(addon, true);
  await expect.poll(() => [...state().known!]).toEqual(['old', 'diary']);
});
