const numbersOf = (version: string | null | undefined) =>
  /^\s*v?(\d+(?:\.\d+)*)/
    .exec(version ?? '')?.[1]
    ?.split('.')
    .map(Number);

/** -1, 0 or 1, and null when either is no version. A suffix such as "-beta" does not count. */
export function compareVersions(a: string | null | undefined, b: string | null | undefined): number | null {
  const [first, second] = [numbersOf(a), numbersOf(b)];
  if (!first || !second) return null;
  for (let place = 0; place < Math.max(first.length, second.length); place++) {
    const difference = (first[place] ?? 0) - (second[place] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  return 0;
}
