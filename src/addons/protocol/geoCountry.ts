import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { isRecord } from '#/core/values/records';

/** Lower-case codes of the country that the device's connection comes from. Null if unknown. */
export interface GeoCountry {
  /** Three letters. */
  country: string | null;
  /** Two letters. */
  countryAlpha2: string | null;
}

const TIMEOUT_MS = 10_000;

function countryCode(value: unknown, length: number): string | null {
  const code = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return code.length === length && /^[a-z]+$/.test(code) ? code : null;
}

/** Asks the backend at most once per start of the app, even if the request fails. Never throws. */
export function createGeoCountryLoader(api: Pick<ApiClient, 'get'>): () => Promise<GeoCountry> {
  let result: Promise<GeoCountry> | undefined;

  async function requestCountry(): Promise<GeoCountry> {
    let data: unknown;
    try {
      data = (await api.get('/config/geo', { timeout: TIMEOUT_MS })).data.data;
    } catch {
      // Without a country, no streams are hidden.
    }
    const { country, countryAlpha2 } = isRecord(data) ? data : {};
    return { country: countryCode(country, 3), countryAlpha2: countryCode(countryAlpha2, 2) };
  }

  return () => {
    result ??= requestCountry();
    return result;
  };
}

export const getGeoCountry = createGeoCountryLoader(apiClient);
