import { CINEMETA_BASE_URL } from '#/core/constants';
import { reportOperationFailure } from '#/core/reports/telemetry';
import { type KeyValueStorage, storage } from '#/core/storage';
import type { AddonManifest, CatalogItem, InstalledAddon } from './addonTypes';
import type { CatalogExtraValues } from './catalogs/catalogRows';
import { createInstalledAddons } from './list/installedAddons';
import { isValidStoredManifest, parseManifestPayload } from './list/manifestParsing';
import {
  type AddonHttp,
  AddonRequestFailure,
  addonFailureDetail,
  createAddonHttp,
  describeAddonFailure,
} from './protocol/addonHttp';
import { buildAddonCatalogEntries, catalogQueueOf, createCatalogRequest } from './protocol/catalogRequest';
import { getGeoCountry } from './protocol/geoCountry';
import { createMetaRequest, declaresMetaType, metaAddonsIn } from './protocol/metaRequest';
import { MANIFEST_TIMEOUT_MS } from './protocol/requestLimits';
import { createStreamQuery, type StreamQueryServices } from './protocol/streamQuery';

const MAX_MANIFEST_BYTES = 262_144;

interface AddonServiceServices extends StreamQueryServices {
  storage: KeyValueStorage;
  http: AddonHttp;
}

export function createAddonService({ storage, http, ...reporting }: AddonServiceServices) {
  const limits = { timeoutMs: MANIFEST_TIMEOUT_MS, maxBytes: MAX_MANIFEST_BYTES };

  /** Whether the device is offline or behind a captive portal, judged by a request to the public metadata add-on. */
  async function isNetworkClosed(): Promise<boolean> {
    try {
      return typeof (await http(`${CINEMETA_BASE_URL}/manifest.json`, limits)).data === 'string';
    } catch (error) {
      // An unknown host doesn't mean that the network is down. Nor does an error status, except a captive portal's 511.
      return ['network', 'timeout', '511'].includes(describeAddonFailure(error)) && addonFailureDetail(error) !== 'dns';
    }
  }

  async function fetchManifest(manifestUrl: string): Promise<AddonManifest> {
    const { data } = await http(manifestUrl, limits);
    // An HTML page may be a captive portal's login page, which counts as a network error. Otherwise, the link is wrong.
    if (typeof data === 'string' && !isValidStoredManifest(data) && (await isNetworkClosed())) {
      throw new AddonRequestFailure('network', undefined);
    }
    return parseManifestPayload(data);
  }

  const installed = createInstalledAddons(storage, fetchManifest);
  const fetchCatalogResponse = createCatalogRequest(http);
  const { resolveMeta, metaCacheHints } = createMetaRequest(http);

  return {
    ...installed,
    ...createStreamQuery({ http, ...reporting }),
    fetchManifest,
    isNetworkClosed,
    fetchCatalogResponse,
    async fetchCatalog(
      baseUrl: string,
      type: string,
      catalogId: string,
      extras?: CatalogExtraValues,
    ): Promise<CatalogItem[]> {
      return (await fetchCatalogResponse(baseUrl, type, catalogId, extras)).items;
    },
    buildAddonCatalogEntries,
    /** Details of a title, preferably from the first add-on in the user's order. */
    resolveMeta: (type: string, id: string, addons: readonly InstalledAddon[] = installed.getActiveAddons()) =>
      resolveMeta(type, id, addons),
    metaCacheHints,
    getMetaAddons: (addons: readonly InstalledAddon[] = installed.getActiveAddons()) => metaAddonsIn(addons),
    declaresMetaType: (type: string, addons: readonly InstalledAddon[] = installed.getActiveAddons()) =>
      declaresMetaType(type, addons),
  };
}

export type AddonService = ReturnType<typeof createAddonService>;

const http = createAddonHttp();

export const addonService = createAddonService({
  storage,
  http,
  getGeoCountry,
  reportFailure: reportOperationFailure,
});

/** Whether a catalogue response of the add-on is arriving right now. */
export const isReceivingCatalog = (baseUrl: string): boolean => http.isReceiving(catalogQueueOf(baseUrl));
