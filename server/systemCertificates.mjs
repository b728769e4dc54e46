// Plain JavaScript, because the start script also uses it.
import { X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import tls from 'node:tls';
import { Worker } from 'node:worker_threads';

const LIST = "require('worker_threads').parentPort.postMessage(require('tls').getCACertificates('system'))";

/**
 * Whether a request has failed because Node.js doesn't know the authority that issued the host's certificate.
 * @param {string | undefined} errorCode
 */
export const isUnknownIssuer = (errorCode) => /^(UNABLE_TO|SELF_SIGNED|DEPTH_ZERO)_/.test(errorCode ?? '');

async function addSystemCertificates() {
  if (!tls.setDefaultCACertificates) return false;
  const [system] = await once(new Worker(LIST, { eval: true, execArgv: [] }), 'message');
  // OpenSSL would prefer an expired certificate to the renewed one that a host sends.
  const isValid = (text) => Date.parse(new X509Certificate(text).validTo) > Date.now();
  tls.setDefaultCACertificates([...tls.getCACertificates('default'), ...system.filter(isValid)]);
  return true;
}

let added;

/**
 * Trusts the certificate authorities that the operating system trusts, as browsers do: those of antivirus programs,
 * companies and home servers. Before 22.19 and 24.5, Node.js can't, and needs NODE_EXTRA_CA_CERTS.
 *
 * Call it only if `isUnknownIssuer`, since some Macs take up to a minute to list their certificates. For the same reason,
 * a worker does it.
 * @returns {Promise<boolean>} Whether the request is worth a retry.
 */
export const trustSystemCertificates = () => {
  added ??= addSystemCertificates().catch(() => false);
  return added;
};
