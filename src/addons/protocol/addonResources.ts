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
