/** An add-on that has nothing for a title says so with a 404. */
export const isAddonAnsweredReason = (word: string): boolean => word === '404';

/** True the first time that a kind of failure comes up in a context. */
export function shouldReportStreamOutcome(seen: Set<string>, context: string, errorType: string): boolean {
  const key = `${context}|${errorType}`;
  if (seen.has(key)) return false;
  seen.add(key);
  return true;
}
