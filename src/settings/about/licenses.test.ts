import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { licenseEntries, licenseTextLinks } from './licenses';

const manifest = (folder: string) => JSON.parse(readFileSync(`${folder}/package.json`, 'utf8'));
/** Dev dependencies that need a notice: the icons are drawn from one, and the services run on the other. */
const SHIPPED_TOOLS = ['@iconify-json/lucide', 'tsx'];

test('the notices name every dependency and no other, each with the licence that it states', () => {
  const shipped = [...Object.keys(manifest('.').dependencies), ...SHIPPED_TOOLS];
  const stated = shipped.map((name) => [name, manifest(`node_modules/${name}`).license]);
  const named = licenseEntries(true).flatMap(({ packages, license }) => packages.map((name) => [name, license]));
  expect(Object.fromEntries(named)).toEqual(Object.fromEntries(stated));
  const names = licenseEntries(true).map(({ name }) => name);
  expect(names).toEqual([...new Set(names)]);
  expect(licenseTextLinks().map(({ id }) => id)).toEqual(
    expect.arrayContaining([...new Set(stated.map(([, license]) => license))]),
  );
});
