/** Whether a heading stands above this item: its own one, when the item before it has another or none. */
export function startsRun<Key extends string>(
  items: readonly Partial<Record<Key, unknown>>[],
  index: number,
  heading: Key,
): boolean {
  const own = items[index]?.[heading];
  return Boolean(own) && own !== items[index - 1]?.[heading];
}
