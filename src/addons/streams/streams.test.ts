import { expect, test } from 'vitest';
import { sha256Hex } from '#/core/values/sha256';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { addonChipA11yLabel, addonLoadStates, showSkeletonRows, sourceListCounts } from './addonLoadStates';
import { addonContext, addonIdForReport, providerFromUrl, scanAddonContext } from './addonReportContext';
import { externalOpenUrl } from './externalOpenUrl';
import { liveVerdict, nextLiveBehindSec, shouldOfferGoLive } from './liveSource';
import { PROVIDER_SUFFIX_HASHES } from './providerSuffixHashes';
import { addonSummaryCrumb, emptyResultTitle, hasStreamSource, noStreamSourceContext } from './streamAvailability';

const addon = (resources: AddonManifest['resources'], more: Partial<InstalledAddon> = {}): InstalledAddon => ({
  id: 'a',
  manifestUrl: '',
  manifest: { id: 'a', resources },
  enabled: true,
  sortOrder: 0,
  ...more,
});

test('the load states of add-ons', () => {
  const names = ['failed', 'running', 'empty', 'silent', 'off'];
  const addons = names.map((id) => ({ id, name: id, logo: null, enabled: id !== 'off' }));
  const at = (ms: number, startedAt: number | null = 0) =>
    addonLoadStates(addons, { failed: 'failed', empty: 'answered' }, { failed: 1, running: 2 }, startedAt, ms);
  expect(at(4999).map(({ state, count }) => `${state} ${count}`)).toEqual([
    'failed 0',
    'ready 2',
    'empty 0',
    'loading 0',
  ]);
  expect([at(5000)[3]?.state, at(5000, null)[3]?.state]).toEqual(['slow', 'loading']);
  expect([showSkeletonRows(at(1), 0), showSkeletonRows(at(1), 1)]).toEqual([true, false]);
  expect(at(1).map(addonChipA11yLabel)).toEqual([
    "failed, Didn't answer",
    'running, 2 sources',
    'empty, No sources',
    'silent, still checking',
  ]);
  expect(sourceListCounts([{ addonId: 'a' }, { addonId: 'a' }, {}])).toEqual({ total: 3, byAddon: { a: 2 } });
  const odd = ['constructor', '__proto__'];
  const { byAddon } = sourceListCounts(odd.map((addonId) => ({ addonId })));
  expect(Object.entries(byAddon)).toEqual(odd.map((id) => [id, 1]));
});

test('whether any add-on provides streams, and the report about it', () => {
  const addons = [
    addon(['catalog', 'meta']),
    addon(['stream'], { disabledCapabilities: ['stream'] }),
    addon([{ name: 'stream' }], { enabled: false }),
  ];
  expect([addons, [addon([])], [addon([{ name: 'stream' }])], [], undefined].map(hasStreamSource)).toEqual([
    false,
    true,
    true,
    false,
    false,
  ]);
  const info = { signedIn: true, list: 'account', guest: false, authReady: true, listAgeS: 41.6 };
  expect(noStreamSourceContext(addons, info)).toBe(
    'signed_in=1 addons=3 enabled=2 stream_capable=0 catalog_only=1 stream_off=1 list=account guest=0 auth=ready rev_age_s=42',
  );
  expect(noStreamSourceContext(null, { signedIn: false, guest: true, listAgeS: -5 })).toMatch(/guest=1 rev_age_s=0$/);
  expect(addonSummaryCrumb(addons)).toBe('addons total=3 stream=0 catalog=1 subs=0 off=1');
  expect(addonSummaryCrumb([addon(['subtitles']), addon(['subtitles', 'catalog'])])).toContain('catalog=1 subs=1');
  expect([emptyResultTitle('Nothing playable was found for this title. Try.'), emptyResultTitle('')]).toEqual([
    'Nothing to play',
    undefined,
  ]);
});

test('reports name add-ons by cleaned ids and hosts by codes', () => {
  const uuid = '0f8fad5b-d9cb-469f-a165-70867728950e';
  const ids = [`org.${uuid}.x`, 'a'.repeat(61), 'with space', 'q'.repeat(20), 'abcdefgh12345678', 5];
  expect(ids.map(addonIdForReport)).toEqual(['org.*.x', 'custom', 'custom', 'q'.repeat(20), '*', 'custom']);
  expect(addonContext(['a', 'b', 'a', 'c', 'd', 'e', 'f'])).toBe('addon=a,b,c,d,e');
  const long = ['x', 'y', 'z'].map((letter) => letter.repeat(59));
  expect(addonContext(long)).toBe(`addon=${long.slice(0, 2).join(',')}`);
  expect([scanAddonContext(['a'], ['b']), scanAddonContext([], ['b']), scanAddonContext([], [])]).toEqual([
    'addon=a asked=b',
    'asked=b',
    '',
  ]);
  const hashes = { [sha256Hex('cdn.test')]: 'abc', [sha256Hex('a.cdn.test')]: 'longer' };
  const addresses = [
    'https://me:pw@x.a.CDN.test.:8080/film',
    'http://[::1]/',
    'http://172.15.0.1/',
    'http://172.16.0.1/',
    'http://nas.local/',
    'http://cdn/',
    'film.mp4',
    null,
  ];
  expect(addresses.map((url) => providerFromUrl(url, hashes))).toEqual([
    'abc',
    'local',
    'other',
    'local',
    'local',
    'other',
    'other',
    'other',
  ]);
  const codes = Object.values(PROVIDER_SUFFIX_HASHES);
  expect([codes.length, new Set(codes).size]).toEqual([11, 8]);
});

test('whether a source is live, and its distance to the live edge', () => {
  const loaded = { loaded: true, durationSec: 0 };
  expect(
    [
      { ...loaded, playedSec: 2.9 },
      { ...loaded, playedSec: 3 },
      { loaded: false, playedSec: 100 },
      { loaded: false, durationSec: Infinity },
      { loaded: true, durationSec: Infinity },
      { loaded: false, durationSec: 60 },
      { loaded: true, durationSec: 60, engineReportsLive: true },
      { ...loaded, playedSec: 3, engineReportsLive: false },
    ].map(liveVerdict),
  ).toEqual(['unknown', 'live', 'unknown', 'unknown', 'live', 'finite', 'live', 'finite']);
  expect([shouldOfferGoLive(true, 10), shouldOfferGoLive(true, 10.5), shouldOfferGoLive(false, 99)]).toEqual([
    false,
    true,
    false,
  ]);
  expect([
    nextLiveBehindSec(12, false, 1.02),
    nextLiveBehindSec(12, true, 1),
    nextLiveBehindSec(12, false, NaN),
  ]).toEqual([13.02, 12, 12]);
});

test('a stream without a playable URL may open a web page', () => {
  const streams = [
    { url: 'a', externalUrl: 'https://page.test' },
    { externalUrl: ' HTTPS://page.test ' },
    { externalUrl: 'javascript:alert(1)' },
    { externalUrl: 'app://x', ytId: 'abc_-123' },
    { ytId: 'short' },
  ];
  expect(streams.map(externalOpenUrl)).toEqual([
    undefined,
    'HTTPS://page.test',
    undefined,
    'https://www.youtube.com/watch?v=abc_-123',
    undefined,
  ]);
});
