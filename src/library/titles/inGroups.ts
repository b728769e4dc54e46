const GROUP = 6;

/**
 * Works through a list a few at a time, so that nobody is asked for everything at once. Ends early, with false, when after
 * a group nobody wants the rest any more.
 */
export async function inGroups<Item>(
  items: readonly Item[],
  isWanted: () => boolean,
  runGroup: (group: readonly Item[]) => Promise<unknown>,
): Promise<boolean> {
  for (let at = 0; at < items.length; at += GROUP) {
    await runGroup(items.slice(at, at + GROUP));
    if (!isWanted()) return false;
  }
  return true;
}
