const numbersOf = (version: string | null | undefined) =>
  /^\s*v?(\d+(?:\.\d+)*)/
    .exec(version ?? '')?.[1]
    ?.split('.')
    .map(Number);

/** Returns -1, 0 or 1, or null if either is no version. Ignores a suffix such as "-beta". */
export function compareVersions(a: string | null | undefined, b: string | null | undefined): number | null {
  const [first, second] = [numbersOf(a), numbersOf(b)];
  if (!first || !second) return null;
  for (let index = 0; index < Math.max(first.length, second.length); index++) {
    const difference = (first[index] ?? 0) - (second[index] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  return 0;
}
