import type { InstalledAddon } from '../../addonTypes';

export type ExportFormat = 'urls' | 'json';

/** Exports the list in a format that other apps can import. Switched-off add-ons are exported like all others. */
export function exportAddons(addons: readonly InstalledAddon[], format: ExportFormat): string {
  if (format === 'urls') return addons.map(({ manifestUrl }) => manifestUrl).join('\n');
  const entries = addons.map(({ manifestUrl, manifest: { seededAs: _, earlierIds: __, ...manifest } }) => ({
    transportUrl: manifestUrl,
    transportName: 'HTTP',
    manifest,
  }));
  return JSON.stringify(entries, null, 2);
}
