/** Whether an add-on's error code only means that it has no streams for the title. */
export const isAddonAnsweredReason = (code: string): boolean => code === '404';

/** True only the first time for each `context` and `errorType`. */
export function shouldReportStreamOutcome(seen: Set<string>, context: string, errorType: string): boolean {
  const key = `${context}|${errorType}`;
  if (seen.has(key)) return false;
  seen.add(key);
  return true;
}
