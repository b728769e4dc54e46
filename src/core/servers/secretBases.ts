/**
 * Base addresses that tell where the user's own servers are. What lies under them is kept out of the watch history,
 * the link cache and every log.
 */
let bases = new Set<string>();

const prepare = (addresses: readonly (string | null | undefined)[]): string[] =>
  addresses.flatMap((address) => (address ? [address.replace(/\/+$/, '').toLowerCase()] : []));

/** Replaces the whole list, learned addresses included: they belonged to the servers of another profile or list. */
export function registerSecretBases(addresses: readonly (string | null | undefined)[]): void {
  bases = new Set(prepare(addresses));
}

export function addSecretBases(addresses: readonly (string | null | undefined)[]): void {
  for (const base of prepare(addresses)) bases.add(base);
}

export function isSecretUrl(address: string | null | undefined): boolean {
  if (!address) return false;
  const lower = address.toLowerCase();
  // A base does not cover a longer port that begins with its digits.
  for (const base of bases) {
    if (lower === base || lower.startsWith(`${base}/`) || lower.startsWith(`${base}?`)) return true;
  }
  return false;
}

export function publicUrlOrUndefined(address: string | null | undefined): string | undefined {
  return address && !isSecretUrl(address) ? address : undefined;
}
