/** By title, until the app ends. */
const bingeGroups = new Map<string, string>();

/** The next episode should come from the same release. A stream without a group ends that. */
export function rememberBingeGroup(titleId: string | undefined, group: string | null | undefined): void {
  if (!titleId) return;
  if (group) bingeGroups.set(titleId, group);
  else bingeGroups.delete(titleId);
}

export const bingeGroupFor = (titleId: string | undefined): string | null => bingeGroups.get(titleId ?? '') ?? null;
