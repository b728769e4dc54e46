import { isRecord } from '#/core/values/records';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import {
  type FieldSanitizers,
  list,
  recordOf,
  recordsOf,
  sanitizeFields,
  strictText,
  text,
  texts,
} from '../sanitizeFields';

export class InvalidManifestError extends Error {
  override name = 'InvalidManifestError';
  constructor() {
    super('This addon did not return a valid manifest. Check the link and try again.');
  }
}

const FIELDS: FieldSanitizers = {
  version: text,
  name: text,
  description: text,
  logo: strictText,
  types: texts,
  resources: list,
  catalogs: recordsOf({
    name: text,
    extra: recordsOf({ options: texts }),
    extraSupported: texts,
    extraRequired: texts,
    genres: texts,
  }),
  idPrefixes: texts,
  earlierIds: texts,
  behaviorHints: recordOf({}),
};

function parsed(body: unknown): unknown {
  if (typeof body !== 'string') return body;
  try {
    return JSON.parse(body.replace(/^\uFEFF/, '').trim());
  } catch {
    return undefined;
  }
}

/** Parses a response body or a stored manifest. Returns null if it is invalid. */
export function readManifest(body: unknown): AddonManifest | null {
  const manifest = parsed(body);
  const isManifest = isRecord(manifest) && typeof manifest.id === 'string' && manifest.id.trim() !== '';
  return isManifest ? sanitizeFields(manifest, FIELDS) : null;
}

/** Deeper manifests would overflow the stack when they are stored, compared or exported. */
const MAX_LEVELS = 64;

const isDeeperThan = (levels: number, value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((inner) => isDeeperThan(levels - 1, inner)));

/** Web sites have a manifest.json of their own, for installing them as an app. */
const isOfWebApp = (manifest: AddonManifest): boolean => 'start_url' in manifest && !manifest.resources;

export function parseManifestPayload(body: unknown): AddonManifest {
  const manifest = readManifest(body);
  if (!manifest || isOfWebApp(manifest) || isDeeperThan(MAX_LEVELS, manifest)) throw new InvalidManifestError();
  return manifest;
}

export const isValidStoredManifest = (manifest: unknown): boolean => readManifest(manifest) !== null;

/** Fetches each unreadable manifest again, one after the other. */
export async function fetchUnreadableManifests(
  addons: readonly InstalledAddon[],
  fetchManifest: (url: string) => Promise<AddonManifest>,
): Promise<{ manifestUrl: string; manifest: AddonManifest }[]> {
  const fetched: { manifestUrl: string; manifest: AddonManifest }[] = [];
  for (const { manifest: stored, manifestUrl } of addons) {
    if (isValidStoredManifest(stored) || !manifestUrl) continue;
    try {
      fetched.push({ manifestUrl, manifest: await fetchManifest(manifestUrl) });
    } catch {
      // Tried again at the next start.
    }
  }
  return fetched;
}
