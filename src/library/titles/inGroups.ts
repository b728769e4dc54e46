const GROUP_SIZE = 6;

/**
 * Runs `runGroup` for a few items at a time, which limits concurrent requests. Stops and resolves to false if
 * `isWanted` returns false after a group.
 */
export async function inGroups<Item>(
  items: readonly Item[],
  isWanted: () => boolean,
  runGroup: (group: readonly Item[]) => Promise<unknown>,
): Promise<boolean> {
  for (let at = 0; at < items.length; at += GROUP_SIZE) {
    await runGroup(items.slice(at, at + GROUP_SIZE));
    if (!isWanted()) return false;
  }
  return true;
}
