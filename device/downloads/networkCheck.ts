import { fetchExternal, toExternalFailure, withTimeout } from '../externalHttp';

const TIMEOUT_MS = 10_000;

/**
 * Whether the internet is reachable. `address` responds with JSON, so an HTML page or a wrong certificate means a
 * captive portal. Without a response ("silent"), either the network or that service is down. If its host isn't found
 * ("unknown"), the service may also have moved. Other errors of the service count as "open".
 */
export async function checkNetwork(
  address: string | undefined,
  signal: AbortSignal,
): Promise<'open' | 'wants login' | 'silent' | 'unknown'> {
  if (!address) return 'open';
  try {
    const { status, body } = await fetchExternal({ url: address, signal: withTimeout(signal, TIMEOUT_MS) });
    let beginning = '';
    for await (const chunk of body) {
      beginning = String(chunk);
      break;
    }
    return status === 511 || (status === 200 && !/^\s*[[{]/.test(beginning)) ? 'wants login' : 'open';
  } catch (error) {
    const { reason, message } = toExternalFailure(error);
    if (reason === 'tls') return 'wants login';
    return /ENOTFOUND/.test(message) ? 'unknown' : 'silent';
  }
}
