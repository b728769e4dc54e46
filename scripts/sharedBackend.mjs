// Checks the connection to the account backend in API_BASE_URL.
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { isUnknownIssuer, trustSystemCertificates } from '../server/systemCertificates.mjs';

/** Long enough for a slow connection, and short enough for a start without a network. */
const TIMEOUT_MS = 5000;

/** A route without authentication. */
const ROUTE = '/config/season';

const isCertificateFault = (code) => /CERT|SIGNATURE/.test(code);

/**
 * Sends one request, so that a wrong URL is reported at the start and not by every screen. Returns the URL to use,
 * without a trailing slash, and a sentence about the problem, if there is one.
 * @param {string} given
 * @returns {Promise<{ address: string, problem?: string }>}
 */
export async function findSharedBackend(given) {
  const address = given.replace(/\/+$/, '');
  const ask = () => fetch(address + ROUTE, { redirect: 'manual', signal: AbortSignal.timeout(TIMEOUT_MS) });
  let response;
  try {
    response = await ask()
      .catch((error) => {
        if (error.cause?.code !== 'ETIMEDOUT') throw error;
        // Node.js gives each IP address of a host at most 500 ms to connect, which a slow line exceeds.
        setDefaultAutoSelectFamilyAttemptTimeout(TIMEOUT_MS / 2);
        return ask();
      })
      .catch(async (error) => {
        if (!isUnknownIssuer(error.cause?.code) || !(await trustSystemCertificates())) throw error;
        return ask();
      });
  } catch (error) {
    const code = error.cause?.code ?? error.name;
    const problem = isCertificateFault(code)
      ? `The certificate of ${address} is not valid here (${code}), so nobody can sign in.`
      : `${address} does not answer (${code}). Kinzo starts without accounts, and keeps trying.`;
    return { address, problem };
  }
  const next = new URL(response.headers.get('location') ?? '/', address);
  // If a proxy redirects http to https, uses the https URL directly, since redirected requests can lose their body.
  if (next.hostname === new URL(address).hostname && next.protocol === 'https:' && address.startsWith('http:')) {
    return findSharedBackend(next.href.replace(ROUTE, ''));
  }
  if (response.headers.has('x-dns-prefetch-control')) return { address };
  const problem = `${address} answers with status ${response.status}, but not as Kinzo's backend does. Check its proxy and KINZO_PUBLIC_URL.`;
  return { address, problem };
}
