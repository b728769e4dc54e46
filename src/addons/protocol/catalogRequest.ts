import type { AddonCatalogEntry, CacheHints, CatalogItem, InstalledAddon } from '../addonTypes';
import { buildExtraSegment, type CatalogExtraValues, normalizeCatalogExtras } from '../catalogs/catalogRows';
import { allIdsOf, inSortOrder, isCapabilityDisabled } from '../list/addonListOps';
import { DEFAULT_ADDON_SEEDS } from '../list/defaultAddonSeeds';
import { type AddonHttp, AddonRequestFailure, describeAddonFailure } from './addonHttp';
import { cacheHintsOf, catalogItems } from './addonProtocolHelpers';
import { servesResource } from './addonResources';
import { addonUrl, compactAddonUrl, encodePathSegment, getAddonBaseUrl } from './addonUrl';
import { APP_HEADERS, CATALOG_TIMEOUT_MS, MAX_RESPONSE_BYTES } from './requestLimits';

export interface CatalogResponse {
  items: CatalogItem[];
  hints: CacheHints;
}

class CatalogRequestError extends Error {
  override name = 'CatalogRequestError';
  /** The message has only the add-on's host, since the full URL may contain the user's API key. */
  constructor(baseUrl: string, cause: unknown) {
    super(`Catalog query failed for ${compactAddonUrl(baseUrl)}`, { cause });
  }
}

export const catalogQueueOf = (baseUrl: string): string => `${baseUrl} catalog`;

export function createCatalogRequest(http: AddonHttp) {
  async function requestPage(baseUrl: string, steps: string[]): Promise<CatalogResponse> {
    const { data } = await http(addonUrl(baseUrl, `${steps.join('/')}.json`), {
      timeoutMs: CATALOG_TIMEOUT_MS,
      maxBytes: MAX_RESPONSE_BYTES,
      headers: APP_HEADERS,
      queue: catalogQueueOf(baseUrl),
    });
    // An HTML page or a truncated response must not count as an empty catalogue.
    if (typeof data === 'string') throw new AddonRequestFailure('unreadable', undefined);
    return { items: catalogItems(data), hints: cacheHintsOf(data) };
  }

  return async function fetchCatalogResponse(
    baseUrl: string,
    type: string,
    catalogId: string,
    extras?: CatalogExtraValues,
  ): Promise<CatalogResponse> {
    try {
      const catalog = ['catalog', encodePathSegment(type), encodePathSegment(catalogId)];
      const extra = buildExtraSegment(extras);
      return await requestPage(baseUrl, extra ? [...catalog, extra] : catalog);
    } catch (error) {
      const code = describeAddonFailure(error);
      if (code === '404') return { items: [], hints: {} };
      console.warn(`[AddonService] Catalog fetch failed for ${compactAddonUrl(baseUrl)}:`, code);
      throw new CatalogRequestError(baseUrl, error);
    }
  };
}

/** A default add-on whose manifest lists no catalogues gets those of its seed, unless it serves none. */
function catalogsOf({ id, manifestUrl, manifest }: InstalledAddon) {
  if (manifest.catalogs?.length || !servesResource(manifest, 'catalog')) return manifest.catalogs ?? [];
  const seed = DEFAULT_ADDON_SEEDS.find((one) => one.id === id && one.manifestUrl === manifestUrl);
  return seed?.manifest.catalogs ?? [];
}

/** Doesn't check `resources`, since some add-ons list their catalogues only in `catalogs`. */
export function buildAddonCatalogEntries(addons: readonly InstalledAddon[]): AddonCatalogEntry[] {
  const serving = addons.filter((addon) => addon.enabled && !isCapabilityDisabled(addon, 'catalog'));
  return inSortOrder(serving).flatMap((addon) => {
    const earlierIds = allIdsOf(addon, addons).slice(1);
    return catalogsOf(addon).map((catalog) => ({
      addonId: addon.id,
      earlierIds,
      addonName: addon.manifest.name ?? '',
      baseUrl: getAddonBaseUrl(addon.manifestUrl),
      catalog,
      extras: normalizeCatalogExtras(catalog),
    }));
  });
}
