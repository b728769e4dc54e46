import { externalFailure, fetchExternal, withTimeout } from '../externalHttp';

const TIMEOUT_MS = 10_000;

/**
 * Whether the network lets anybody through. `address` answers with JSON: a page from there, or a certificate of somebody
 * else, is the work of a network that wants a login first. Where nothing answers, the network may be dead, or that service
 * alone. One that is busy or that nobody knows says nothing of the network.
 */
export async function checkNetwork(
  address: string | undefined,
  signal: AbortSignal,
): Promise<'open' | 'wants login' | 'silent'> {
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
    const { reason, message } = externalFailure(error);
    if (reason === 'tls') return 'wants login';
    return /ENOTFOUND/.test(message) ? 'open' : 'silent';
  }
}
