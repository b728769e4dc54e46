import { expect, test } from 'vitest';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { exportAddons } from '../screens/importExport/addonExport';
import type { AddonEdit } from './addonEdits';
import { DEFAULT_ADDON_SEEDS } from './defaultAddonSeeds';
import { createInstalledAddons } from './installedAddons';
import { isValidStoredManifest, parseManifestPayload } from './manifestParsing';

const storage = createStorage(createMemoryStore());
const list = createInstalledAddons(storage, async () => ({ id: 'unused' }));
const edit = (...edits: AddonEdit[]) => list.edit(edits, false);
function install(manifestUrl: string, manifest: AddonManifest): InstalledAddon {
  edit({ kind: 'install', manifestUrl, manifest, at: '' });
  return list.getInstalledAddons().find((addon) => addon.manifestUrl === manifestUrl)!;
}
const summary = () => list.getInstalledAddons().map(({ id, manifestUrl, sortOrder }) => [id, manifestUrl, sortOrder]);

test('an install finds the add-on that it replaces by its address, else by its id', () => {
  install('https://one.test/Key/manifest.json', { id: 'one' });
  install('https://two.test/manifest.json', { id: 'two' });
  edit({ kind: 'switch', id: 'one', enabled: false });
  install('stremio://ONE.test/Key/manifest.json', { id: 'one', version: '2' });
  install('https://one.test/key/manifest.json', { id: 'three' });
  install('http://two.test/manifest.json', { id: 'four' });
  // This add-on keeps the id "two", since another one already has "one".
  install('https://two.test/manifest.json', { id: 'one' });
  install('https://moved.test/manifest.json', { id: 'three' });
  expect(summary()).toEqual([
    ['one', 'stremio://ONE.test/Key/manifest.json', 0],
    ['two', 'https://two.test/manifest.json', 1],
    ['three', 'https://moved.test/manifest.json', 2],
    ['four', 'http://two.test/manifest.json', 3],
  ]);
  expect(list.getInstalledAddons()[0]).toMatchObject({ enabled: false, manifest: { version: '2' } });
});

test('edits are stored, and an add-on that is missing in a new order stays', () => {
  edit({ kind: 'order', ids: ['three', 'gone', 'one', 'two'] });
  expect(summary().map(([id, , order]) => [id, order])).toEqual([
    ['three', 0],
    ['one', 1],
    ['two', 2],
    ['four', 3],
  ]);
  edit(
    { kind: 'remove', id: 'three' },
    { kind: 'remove', id: 'four' },
    { kind: 'capability', id: 'two', capability: 'stream', enabled: false },
    { kind: 'capability', id: 'two', capability: 'meta', enabled: false },
    { kind: 'capability', id: 'two', capability: 'stream', enabled: true },
  );
  expect(list.getInstalledAddons()).toMatchObject([
    { id: 'one', sortOrder: 0 },
    { id: 'two', sortOrder: 1, disabledCapabilities: ['meta'] },
  ]);
});

test('the active profile has switches of its own', () => {
  storage.setItem('activeProfileId', 'kid');
  storage.setJSON('settings_kid', { disabledAddonIds: ['two'] });
  expect(list.getActiveAddons().map(({ enabled }) => enabled)).toEqual([false, false]);
  expect(list.getInstalledAddons().map(({ enabled }) => enabled)).toEqual([false, true]);
  storage.removeItem('activeProfileId');
  expect(list.getActiveAddons()).toBe(list.getInstalledAddons());
});

test('a profile’s switch holds when an update changes the id of the add-on', () => {
  const address = 'https://two.test/manifest.json';
  const state = () => list.getActiveAddons().find(({ manifestUrl }) => manifestUrl === address);
  storage.setItem('activeProfileId', 'kid');
  for (const id of ['renamed', 'renamed-again', 'two', 'renamed']) {
    edit({ kind: 'update', manifestUrl: address, manifest: { id }, at: '' });
    expect(state()).toMatchObject({ id, enabled: false });
  }
  expect(exportAddons(list.getInstalledAddons(), 'json')).not.toMatch(/two"|again/);
  install('https://new.test/manifest.json', { id: 'two' });
  expect(state()?.enabled).toBe(true);
  storage.removeItem('activeProfileId');
});

test('the valid parts of a damaged list are read', () => {
  storage.setItem('installedAddons', '{');
  expect(list.getInstalledAddons()).toEqual([]);
  storage.setJSON('installedAddons', [null, { id: 'text', manifest: '{"id":"text","types":5}' }, { id: 'none' }]);
  expect(list.getInstalledAddons()).toEqual([
    { id: 'text', manifest: { id: 'text' }, enabled: true },
    { id: 'none', manifest: { id: '' }, enabled: true },
  ]);
});

test('a seed counts as missing unless its id or URL is installed', () => {
  const [metadata, subtitles] = list.buildDefaultAddons();
  expect(list.getMissingDefaultSeeds([]).map(({ id }) => id)).toEqual([metadata!.id, subtitles!.id]);
  const moved = { ...metadata!, manifestUrl: 'https://elsewhere.test/manifest.json' };
  expect(list.getMissingDefaultSeeds([moved, { ...subtitles!, id: 'other' }])).toEqual([]);
  const years = metadata!.manifest.catalogs?.flatMap(({ id, extra }) => (id === 'year' ? [extra?.[0]?.options] : []));
  expect(years?.map((options) => [options?.[0], options?.at(-1), options?.length])).toEqual([
    ['2026', '1920', 107],
    ['2026', '1960', 67],
  ]);
});

test('a manifest is a JSON record with an id', () => {
  const bodies = [
    '\uFEFF {"id":" a "} ',
    { id: 'b' },
    '[{"id":"c"}]',
    [],
    { id: ' ' },
    { id: 5 },
    '<html>',
    null,
    undefined,
  ];
  expect(bodies.map(isValidStoredManifest)).toEqual([true, true, ...Array(7).fill(false)]);
  const given = { id: 'b', name: 'B', own: { field: 1 } };
  expect(parseManifestPayload(given)).toBe(given);
  const bottomless = `{"id":"b","own":${'['.repeat(50_000)}${']'.repeat(50_000)}}`;
  const ofWebSite = { id: '/', name: 'A shop', start_url: '/', icons: [] };
  for (const body of [bottomless, ofWebSite])
    expect(() => parseManifestPayload(body)).toThrow('did not return a valid manifest');
});

test('a default add-on from another computer gets this one’s URL, unless the user chose its URL', () => {
  const seed = DEFAULT_ADDON_SEEDS[0]!;
  const elsewhere = 'http://127.0.0.1:4301/cinemeta/manifest.json';
  const addressOf = (manifest: AddonManifest) => {
    list.saveInstalledAddons([{ ...seed, manifestUrl: elsewhere, manifest, sortOrder: 0 }]);
    return list.getInstalledAddons()[0]?.manifestUrl;
  };
  const { seededAs: _, ...ofEarlierVersion } = seed.manifest;
  expect(addressOf({ id: seed.id })).toBe(elsewhere);
  expect(addressOf(ofEarlierVersion)).toBe(seed.manifestUrl);
  expect(addressOf(seed.manifest)).toBe(seed.manifestUrl);

  const updated = install(seed.manifestUrl, { id: seed.id, version: '4' });
  expect(addressOf(updated.manifest)).toBe(seed.manifestUrl);
  const chosen = install('https://own.test/manifest.json', { id: seed.id });
  expect(addressOf(chosen.manifest)).toBe(elsewhere);
});
