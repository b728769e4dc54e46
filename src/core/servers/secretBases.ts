/**
 * Base URLs that reveal the user's own servers. URLs under them are kept out of the watch history, the link cache and
 * all logs.
 */
let mediaServers: string[] = [];
/** Base URLs of streaming servers and the torrent engine, kept until the app is closed. */
const others = new Set<string>();

const prepare = (addresses: readonly (string | null | undefined)[]): string[] =>
  addresses.flatMap((address) => (address ? [address.replace(/\/+$/, '').toLowerCase()] : []));

/** Replaces the base URLs of the linked media servers. */
export function registerSecretBases(addresses: readonly (string | null | undefined)[]): void {
  mediaServers = prepare(addresses);
}

export function addSecretBases(addresses: readonly (string | null | undefined)[]): void {
  for (const base of prepare(addresses)) others.add(base);
}

export function isSecretUrl(address: string | null | undefined): boolean {
  if (!address) return false;
  const lower = address.toLowerCase();
  // The separators keep a base from matching a longer port that starts with the same digits.
  for (const base of [...mediaServers, ...others]) {
    if (lower === base || lower.startsWith(`${base}/`) || lower.startsWith(`${base}?`)) return true;
  }
  return false;
}

export function publicUrlOrUndefined(address: string | null | undefined): string | undefined {
  return address && !isSecretUrl(address) ? address : undefined;
}
