import { httpRequest } from '#/platform/http';
import type { PlayerErrorKind } from './playerErrors';
import { ADDON_PROBE_TIMEOUT_MS } from './waits';

const KEPT_FAILURES = 12;

let failedUrls: string[] = [];

export function resetSourceFailures(): void {
  failedUrls = [];
}

function hasFailingHost(): boolean {
  const hosts = [...new Set(failedUrls)].flatMap((url) => (URL.canParse(url) && new URL(url).hostname) || []);
  return new Set(hosts).size < hosts.length;
}

function isAddonReachable(manifestUrl: string): Promise<boolean> {
  const url = `${manifestUrl.replace(/\/manifest\.json$/i, '').replace(/\/$/, '')}/manifest.json`;
  return httpRequest({ url, headers: { 'User-Agent': 'Kinzo/2.0' }, timeoutMs: ADDON_PROBE_TIMEOUT_MS }).then(
    ({ status }) => status >= 200 && status < 300,
    () => false,
  );
}

/**
 * Finds out whether the host, the add-on or only the link is at fault. Resolves to null if unknown, and never rejects.
 */
export async function diagnosePlaybackFailure(
  addonManifestUrl: string | undefined,
  streamUrl: string,
): Promise<PlayerErrorKind | null> {
  if (streamUrl !== failedUrls.at(-1)) failedUrls = [...failedUrls, streamUrl].slice(-KEPT_FAILURES);
  if (hasFailingHost()) return 'host_failing';
  if (!addonManifestUrl) return null;
  return (await isAddonReachable(addonManifestUrl)) ? 'http' : 'network';
}
