/**
 * Base URLs that reveal the user's own servers. URLs under them are kept out of the watch history, the link cache and
 * all logs.
 */
let bases = new Set<string>();

const prepare = (addresses: readonly (string | null | undefined)[]): string[] =>
  addresses.flatMap((address) => (address ? [address.replace(/\/+$/, '').toLowerCase()] : []));

/** Replaces all base URLs, even those from `addSecretBases`, since they belong to the previous servers. */
export function registerSecretBases(addresses: readonly (string | null | undefined)[]): void {
  bases = new Set(prepare(addresses));
}

export function addSecretBases(addresses: readonly (string | null | undefined)[]): void {
  for (const base of prepare(addresses)) bases.add(base);
}

export function isSecretUrl(address: string | null | undefined): boolean {
  if (!address) return false;
  const lower = address.toLowerCase();
  // The separators keep a base from matching a longer port that starts with the same digits.
  for (const base of bases) {
    if (lower === base || lower.startsWith(`${base}/`) || lower.startsWith(`${base}?`)) return true;
  }
  return false;
}

export function publicUrlOrUndefined(address: string | null | undefined): string | undefined {
  return address && !isSecretUrl(address) ? address : undefined;
}
