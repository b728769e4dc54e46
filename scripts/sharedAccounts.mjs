// The account backend that API_BASE_URL names, and what keeps this computer from it.

/** Long enough for a slow line, and short enough for a start without one. */
const TIMEOUT_MS = 5000;

/** One that answers everybody. */
const ROUTE = '/config/season';

const isCertificateFault = (code) => /CERT|SIGNATURE/.test(code);

/**
 * Asks there once, so that a wrong address is told at the start and not by every screen. Answers the address to use, without
 * a slash at its end, and in a sentence what is wrong, if anything is.
 * @param {string} given
 * @returns {Promise<{ address: string, problem?: string }>}
 */
export async function findSharedAccounts(given) {
  const address = given.replace(/\/+$/, '');
  let response;
  try {
    response = await fetch(address + ROUTE, { redirect: 'manual', signal: AbortSignal.timeout(TIMEOUT_MS) });
  } catch (error) {
    const code = error.cause?.code ?? error.name;
    const problem = isCertificateFault(code)
      ? `The certificate of ${address} is not valid here (${code}), so nobody can sign in.`
      : `${address} does not answer (${code}). Kinzo goes on without the accounts, and tries again.`;
    return { address, problem };
  }
  const next = new URL(response.headers.get('location') ?? '/', address);
  // The proxy takes only https. What is sent there by http would get lost on the way.
  if (next.hostname === new URL(address).hostname && next.protocol === 'https:' && address.startsWith('http:')) {
    return findSharedAccounts(next.href.replace(ROUTE, ''));
  }
  if (response.headers.has('x-dns-prefetch-control')) return { address };
  const problem = `${address} answers ${response.status}, but not as Kinzo's accounts do. See to its proxy and KINZO_PUBLIC_URL.`;
  return { address, problem };
}
