import { isRecord } from '#/core/values/records';
import type { AddonManifest } from '../addonTypes';

export function resourceName(resource: unknown): string | undefined {
  const name = isRecord(resource) ? resource.name : resource;
  return typeof name === 'string' ? name : undefined;
}

/** Returns undefined if the manifest lists no resources. The add-on then counts as serving everything. */
export function declaredResources(manifest: AddonManifest | undefined): readonly unknown[] | undefined {
  const resources: unknown = manifest?.resources;
  return Array.isArray(resources) && resources.length > 0 ? resources : undefined;
}

export function servesResource(manifest: AddonManifest | undefined, name: string): boolean {
  return declaredResources(manifest)?.some((resource) => resourceName(resource) === name) ?? true;
}

/**
 * Sorts the ids of a video: those with a prefix that the manifest declares come first. Others may work, too, but some
 * add-ons respond to them slowly or with an error.
 */
export function declaredIdsFirst(manifest: AddonManifest, name: string, ids: readonly string[]): string[] {
  const resource = declaredResources(manifest)?.find((one) => resourceName(one) === name);
  const own: unknown = isRecord(resource) ? resource.idPrefixes : undefined;
  const prefixes: unknown[] = Array.isArray(own) ? own : (manifest.idPrefixes ?? []);
  const isDeclared = (id: string) => prefixes.some((prefix) => typeof prefix === 'string' && id.startsWith(prefix));
  return [...ids].sort((a, b) => Number(isDeclared(b)) - Number(isDeclared(a)));
}
