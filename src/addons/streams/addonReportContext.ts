import { sha256Hex } from '#/core/values/sha256';
import { PROVIDER_SUFFIX_HASHES } from './providerSuffixHashes';

const MAX_IDS = 5;
const LONGEST = 150;

/** Makes an add-on's id safe for reports, since ids of private add-ons may contain API keys. */
export function addonIdForReport(id: unknown): string {
  if (typeof id !== 'string' || !/^[\w.-]{1,60}$/.test(id)) return 'custom';
  return id
    .replace(/[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}/gi, '*')
    .replace(/[a-z\d]{16,}/gi, (run) => (/\d/.test(run) ? '*' : run));
}

export function addonContext(ids: readonly unknown[]): string {
  const distinct = [...new Set(ids.map(addonIdForReport))].slice(0, MAX_IDS);
  let joined = '';
  for (const id of distinct) {
    const longer = joined ? `${joined},${id}` : id;
    if (longer.length > LONGEST) break;
    joined = longer;
  }
  return joined && `addon=${joined}`;
}

export const scanAddonContext = (failedIds: readonly unknown[], otherIds: readonly unknown[]): string =>
  [addonContext(failedIds), addonContext(otherIds).replace(/^addon=/, 'asked=')].filter(Boolean).join(' ');

const HOST = /^[a-z][a-z\d+.-]*:\/\/(?:[^/?#@]*@)?(?:\[([^\]]+)\]|([^:/?#]+))/i;
const LOCAL =
  /^(?:localhost|.+\.local(?:host)?|::1|f[cd][\da-f]{0,2}:.*|fe80:.*|(?:127|10)(?:\.\d+){3}|(?:192\.168|169\.254|172\.(?:1[6-9]|2\d|3[01]))(?:\.\d+){2})$/;

/** A code for a stream's host, since reports must not contain the host itself. */
export function providerFromUrl(url: unknown, hashes = PROVIDER_SUFFIX_HASHES): string {
  const [, literal, name] = (typeof url === 'string' && HOST.exec(url.trim())) || [];
  const host = (literal ?? name ?? '').replace(/\.$/, '').toLowerCase();
  if (!host) return 'other';
  if (LOCAL.test(host)) return 'local';
  const labels = host.split('.');
  for (let count = 2; count <= Math.min(4, labels.length); count++) {
    const digest = sha256Hex(labels.slice(-count).join('.'));
    if (Object.hasOwn(hashes, digest)) return hashes[digest]!;
  }
  return 'other';
}
