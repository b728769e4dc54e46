import { expect, test, vi } from 'vitest';
import { appIconChoices, appIconName, launchLogoKind, normalizeAppIcon } from './appIcons';

test('icon names, choices and launch logo kinds', () => {
  expect(['winter', 'ember', 'default', '', null].map(normalizeAppIcon)).toEqual([
    'winter',
    'ember',
    'nimbo',
    'nimbo',
    'nimbo',
  ]);
  expect(appIconChoices(false, 'ember')).toHaveLength(8);
  expect(appIconChoices(false, 'winter').at(-1)).toBe('winter');
  expect(appIconChoices(true, 'nimbo')).toHaveLength(9);
  expect([appIconName('winter'), appIconName('gilded'), appIconName('?')]).toEqual(['Christmas', 'Gold', 'Nimbo']);
  expect([launchLogoKind('android', 30), launchLogoKind('android', 31), launchLogoKind('ios', 99)]).toEqual([
    'legacy',
    'adaptive',
    'legacy',
  ]);
});

async function loadBridge(native: object | undefined) {
  vi.resetModules();
  vi.doMock('#/platform/device/nativeModules', () => ({ nativeModules: { KinzoAppIcon: native } }));
  return import('./appIconBridge');
}

test('the launch icon is read once, and switching fails on a device without icons', async () => {
  const getLaunchIcon = vi.fn(() => {
    throw new Error('no launcher');
  });
  const bridge = await loadBridge({ setIcon: async () => 'unheard-of', getIcon: async () => 'ember', getLaunchIcon });
  expect([bridge.getLaunchIconSync(), bridge.getLaunchIconSync()]).toEqual(['nimbo', 'nimbo']);
  expect(getLaunchIcon).toHaveBeenCalledTimes(1);
  expect([bridge.appIconSupported, await bridge.getAppIcon(), await bridge.setAppIcon('grove')]).toEqual([
    true,
    'ember',
    'nimbo',
  ]);

  const none = await loadBridge(undefined);
  expect([none.appIconSupported, await none.getAppIcon(), none.getLaunchIconSync()]).toEqual([false, null, 'nimbo']);
  await expect(none.setAppIcon('ember')).rejects.toThrow('App icon switching is not available on this device.');
});
