/** Whether the item needs a heading above it: it has one, and the previous item's is different. */
export function startsRun<Key extends string>(
  items: readonly Partial<Record<Key, unknown>>[],
  index: number,
  heading: Key,
): boolean {
  const own = items[index]?.[heading];
  return Boolean(own) && own !== items[index - 1]?.[heading];
}
