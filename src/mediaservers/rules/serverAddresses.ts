import { type HostClass, hostClass } from '#/core/servers/hostClass';
import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import type { MediaServerStatus } from './serverStatus';

type NormalizedAddress = { ok: true; url: string } | { ok: false; error: 'EMPTY' | 'INVALID' };

interface AddressParts {
  scheme: string;
  /** With the port and any user part. */
  authority: string;
  host: string;
  path: string;
}

/** Converts everything but the path to lower case. Returns null without a scheme. */
export function addressParts(address: string): AddressParts | null {
  const match = /^([a-z][a-z\d+.-]*):\/\/([^/?#]*)([^?#]*)/i.exec(address);
  if (!match) return null;
  const [, scheme = '', written = '', path = ''] = match;
  const authority = written.toLowerCase();
  const [, host = ''] = /^(?:[^@]*@)?(\[[^\]]*\]|[^:]*)/.exec(authority) ?? [];
  return { scheme: scheme.toLowerCase(), authority, host, path };
}

export const withoutTrailingSlashes = (text: string): string => text.replace(/\/+$/, '');

/** Plain http only needs a warning if it crosses the internet. */
export function classifyHost(address: string): { class: HostClass; needsHttpNote: boolean } {
  const parts = addressParts(address);
  const kind = parts ? hostClass(parts.host) : 'public';
  return { class: kind, needsHttpNote: parts?.scheme === 'http' && kind === 'public' };
}

/** On a phone, a space easily gets in before or after the port's colon. */
const TYPED_ADDRESS =
  /^(?:([a-z][a-z\d+.-]*):\/\/)?(\[[\da-f:.]+\]|[a-z\d.-]+)(?:\s?:\s?(\d{1,5}))?(\/[^?#\s]*)?(?:[?#]\S*)?$/i;
const isLabel = (label: string) => label !== '' && !label.startsWith('-') && !label.endsWith('-');

/** Returns the server's base address for user input, which may be the URL of its web page. */
export function normalizeAddress(input: string, flavor?: MediaServerFlavor): NormalizedAddress {
  const text = input.replace(/["“”]/g, '').trim();
  if (text === '') return { ok: false, error: 'EMPTY' };
  const [, typedScheme, typedHost, port, typedPath = ''] = TYPED_ADDRESS.exec(text) ?? [];
  const host = typedHost?.toLowerCase() ?? '';
  const scheme = typedScheme?.toLowerCase() ?? (hostClass(host) === 'public' ? 'https' : 'http');
  const isValid =
    (scheme === 'http' || scheme === 'https') &&
    (host.startsWith('[') || host.split('.').every(isLabel)) &&
    (port === undefined || (Number(port) >= 1 && Number(port) <= 65_535));
  if (!isValid) return { ok: false, error: 'INVALID' };
  const endings = [/\/web\/index\.html$/i, /\/web$/i, ...(flavor === 'emby' ? [/\/emby$/i] : [])];
  const path = endings.reduce(
    (rest, ending) => withoutTrailingSlashes(rest.replace(ending, '')),
    withoutTrailingSlashes(typedPath),
  );
  return { ok: true, url: `${scheme}://${host}${port ? `:${port}` : ''}${path}` };
}

/** Compares whole segments, since "http://a:80" must not match "http://a:8096". */
export const isUnderBase = (address: string, base: string): boolean =>
  address === base || address.startsWith(`${base}/`) || address.startsWith(`${base}?`);

/** Removes duplicates, ignoring letter case. */
export function distinctAddresses(addresses: readonly (string | null | undefined)[]): string[] {
  const kept = new Map<string, string>();
  for (const address of addresses) {
    if (address && !kept.has(address.toLowerCase())) kept.set(address.toLowerCase(), address);
  }
  return [...kept.values()];
}

type Probe = { kind: 'tls' } | { kind: 'redirect'; location: string } | null | undefined;

export function probeKindFrom(probe: Probe, address: string): 'TLS' | 'REDIRECTED' | 'OFFLINE' {
  if (probe?.kind === 'tls') return 'TLS';
  const [target, asked] = [probe && addressParts(probe.location), addressParts(address)];
  // http and https have different default ports, which the addresses may leave out.
  const isElsewhere = target && (target.authority !== asked?.authority || target.scheme !== asked.scheme);
  return isElsewhere ? 'REDIRECTED' : 'OFFLINE';
}

const ID_SEGMENT = /^(?:[\da-f]{32}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}|(?:mediasource_)?\d+)$/i;

/** The route of a request without host and ids, for logs. */
function logRoute(address: string, apiBase = ''): string {
  const path = addressParts(address)?.path ?? address.replace(/[?#].*$/s, '');
  const basePath = withoutTrailingSlashes(addressParts(apiBase)?.path ?? '');
  const route = path.toLowerCase().startsWith(basePath.toLowerCase()) ? path.slice(basePath.length) : path;
  return route
    .split('/')
    .filter((segment) => segment !== '' && !ID_SEGMENT.test(segment))
    .join('/');
}

export const breadcrumbFor = (address: string, apiBase: string, status: MediaServerStatus): string =>
  `media_server:${logRoute(address, apiBase)}:${status}`;
