import { expect, test } from 'vitest';
import { sha256Hex } from '#/core/values/sha256';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { AddonRequestFailure } from '../protocol/addonHttp';
import { exportAddons } from '../screens/importExport/addonExport';
import { addonSubtitle, capabilityLabel, declaredCapabilities, moveInList } from './addonCapabilities';
import { addonInstallContext } from './addonInstallFailure';
import { normalizeAddonInput, parseAddonList } from './addonLinks';
import { type AddonInstallOutcome, addonChange, summarizeAddonAdd, summarizeAddonUpdate } from './addonSummaries';

test.each([
  ['a.test/', 'https://a.test/manifest.json'],
  [' "HTTP://a.test/manifest.json?key=1#x" ', 'http://a.test/manifest.json?key=1'],
  ['stremio://a.test/Key/manifest.json', 'https://a.test/Key/manifest.json'],
  ['store://127.0.0.1:7000/manifest.json', 'http://127.0.0.1:7000/manifest.json'],
  ['192.168.1.5:7000/configure', 'http://192.168.1.5:7000/manifest.json'],
  ['nas:7000', 'http://nas:7000/manifest.json'],
  ['https://192.168.1.5', 'https://192.168.1.5/manifest.json'],
  ['https://a.test/key/configure//#top', 'https://a.test/key/manifest.json'],
  ['https://a.test/key/configure/?lang=en', 'https://a.test/key/manifest.json'],
  ['https://a.test/manifest.json?url=http://h/configure?x', 'https://a.test/manifest.json?url=http://h/configure?x'],
  [' " ', ''],
  [undefined, ''],
])('the link %s', (typed, url) => {
  expect(normalizeAddonInput(typed)).toBe(url);
});

test.each<[string, string, string[], string[]]>([
  [
    'back to back',
    'https://a.test/manifest.jsonhttps://b.test',
    ['https://a.test/manifest.json', 'https://b.test/manifest.json'],
    [],
  ],
  ['in quotes, at the end of a sentence', ' "https://a.test/manifest.json." ', ['https://a.test/manifest.json'], []],
  ...[';', ',', '.', '>,<', '”; “'].map((sign): [string, string, string[], string[]] => [
    `separated by ${sign}`,
    `https://a.test/manifest.json${sign}https://b.test/x=1;y=2/manifest.json`,
    ['https://a.test/manifest.json', 'https://b.test/x=1;y=2/manifest.json'],
    [],
  ]),
  [
    'in curly quotes',
    '“https://a.test/manifest.json”, <b.test>',
    ['https://a.test/manifest.json', 'https://b.test/manifest.json'],
    [],
  ],
  ['an address in the query', 'a.test/manifest.json?s=http://h/x', ['https://a.test/manifest.json?s=http://h/x'], []],
  ['a semicolon in the path', 'https://a.test/x=1;y=2/manifest.json', ['https://a.test/x=1;y=2/manifest.json'], []],
  [
    'twice and with a word',
    'https://A.test;; https://a.test\nhello localhost',
    ['https://A.test/manifest.json', 'http://localhost/manifest.json'],
    ['hello'],
  ],
  [
    'an export',
    '[{"transportUrl":"https://a.test/manifest.json"},{"url":5},"b.test",7]',
    ['https://a.test/manifest.json', 'https://b.test/manifest.json'],
    [],
  ],
  ['a record', '{"addons":[{"manifestUrl":"a.test"}]}', ['https://a.test/manifest.json'], []],
  ['another record', '{"x":["a.test"]}', [], []],
  ['broken JSON', '[a.test', [], ['[a.test']],
])('a pasted list: %s', (_, text, urls, invalid) => {
  expect(parseAddonList(text)).toEqual({ urls, invalid });
});

test('an exported list can be imported again, and has no internal fields', () => {
  const links = [
    'https://a.test/x=1;y=http://h/1/manifest.json',
    'https://b.test/http://h/manifest.json?k=1;2',
    'http://nas:7000/manifest.json',
  ];
  const addons = links.map((manifestUrl, sortOrder) => {
    const id = String(sortOrder);
    return { id, manifestUrl, manifest: { id, seededAs: id }, enabled: true, sortOrder };
  });
  for (const format of ['urls', 'json'] as const) {
    const text = exportAddons(addons, format);
    expect(parseAddonList(text)).toEqual({ urls: links, invalid: [] });
    expect(text).not.toContain('seededAs');
  }
});

const manifest: AddonManifest = {
  id: 'a',
  version: '1',
  resources: ['stream'],
  catalogs: [{ type: 'movie', id: 'top', name: 'Top', extra: [{ name: 'genre', options: ['War'] }] }],
};

test('an add-on counts as updated if its version or its function changed', () => {
  const catalog = manifest.catalogs![0]!;
  const change = (more: Partial<AddonManifest>) => addonChange(manifest, { ...manifest, ...more });
  expect([
    addonChange(undefined, manifest),
    change({ version: '2' }),
    change({ name: 'New', logo: 'x', catalogs: [{ ...catalog, extra: [{ name: 'genre' }] }] }),
    change({ catalogs: [{ ...catalog, extra: [] }] }),
    change({ idPrefixes: ['tt'] }),
  ]).toEqual(['added', 'updated', 'unchanged', 'updated', 'updated']);
  const hints = (behaviorHints: Record<string, unknown>) => ({ ...manifest, behaviorHints });
  expect(addonChange(hints({ a: 1, b: { c: 1, d: 2 } }), hints({ b: { d: 2, c: 1 }, a: 1 }))).toBe('unchanged');
});

test('the summary of several add-ons', () => {
  const outcome = (name: string, status: AddonInstallOutcome['status'], more = {}) => ({ name, status, ...more });
  const many = ['A', 'B', 'C', 'D', 'E'].map((name) => outcome(name, 'added'));
  const failed = outcome('x.test', 'failed', { reason: 'no answer' });
  const locked = outcome('F', 'unchanged', { reason: 'has to be set up' });
  expect(summarizeAddonAdd([failed, locked, ...many])).toBe(
    'Added: A, B, C and 2 more. Already installed: F (has to be set up). Could not add: x.test (no answer).',
  );
  const updated = outcome('A', 'updated', { from: '1', to: '2' });
  expect(
    summarizeAddonUpdate([outcome('B', 'unchanged'), updated, outcome('C', 'updated', { from: '1', to: '1' })]),
  ).toBe('Updated: A 1 → 2, C. Up to date: B.');
  const current = [outcome('A', 'unchanged'), outcome('B', 'unchanged'), outcome('C', 'unchanged')];
  expect([
    summarizeAddonAdd([]),
    summarizeAddonUpdate([]),
    summarizeAddonUpdate(current.slice(2)),
    summarizeAddonUpdate(current),
  ]).toEqual(['', 'No addons to update.', 'Your addon is up to date.', 'All 3 addons are up to date.']);
});

test('capabilities, subtitles and moving in the list', () => {
  const installed = (more: Partial<InstalledAddon>, info: Partial<AddonManifest> = {}): InstalledAddon => ({
    id: 'a',
    manifestUrl: '',
    manifest: { ...manifest, ...info },
    enabled: true,
    sortOrder: 0,
    ...more,
  });
  expect(declaredCapabilities({ resources: ['catalog', { name: 'meta' }, { name: '' }, 5 as never] })).toEqual([
    'catalog',
    'meta',
  ]);
  expect([
    addonSubtitle(installed({}, { resources: ['stream', 'player', 'catalog'] }), false),
    addonSubtitle(installed({ disabledCapabilities: ['stream'] }), false),
    addonSubtitle(installed({ disabledCapabilities: ['stream', 'catalog'] }), false),
    addonSubtitle(installed({}, { resources: ['addon_catalog'], catalogs: [] }), false),
    addonSubtitle(installed({}, { version: undefined }), true),
    addonSubtitle(installed({ enabled: false }), true),
  ]).toEqual(['v1 · Catalog, Sources', 'v1 · Catalog', 'v1 · Nothing on', 'v1', 'Off for this profile', 'v1 · Off']);
  expect(['stream', 'own', '__proto__'].map(capabilityLabel)).toEqual(['Sources', 'own', '__proto__']);
  const ids = ['a', 'b', 'c'];
  expect([
    moveInList(ids, 'b', -1),
    moveInList(ids, 'a', -1),
    moveInList(ids, 'c', 1),
    moveInList(ids, 'x', 1),
  ]).toEqual([['b', 'a', 'c'], undefined, undefined, undefined]);
});

test('an install report has only a hash of the host', () => {
  const host = `host=${sha256Hex('a.test').slice(0, 8)}`;
  expect(addonInstallContext(new AddonRequestFailure('404', 404), ' https://me:key@A.test:8080/secret')).toBe(
    `status=404 ${host}`,
  );
  expect([addonInstallContext(undefined, 'https://a.test'), addonInstallContext(new Error(), 'a.test')]).toEqual([
    host,
    undefined,
  ]);
});
