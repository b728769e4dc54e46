/** Whether to show an item's heading above it: only if the previous item has a different heading or none. */
export function needsHeading<Key extends string>(
  items: readonly Partial<Record<Key, unknown>>[],
  index: number,
  heading: Key,
): boolean {
  const own = items[index]?.[heading];
  return Boolean(own) && own !== items[index - 1]?.[heading];
}
