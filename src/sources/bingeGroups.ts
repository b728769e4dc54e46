/** Release groups by title id. Not stored. */
const bingeGroups = new Map<string, string>();

/** Remembers the release group, to prefer it for the next episode. A stream without a group clears it. */
export function rememberBingeGroup(titleId: string | undefined, group: string | null | undefined): void {
  if (!titleId) return;
  if (group) bingeGroups.set(titleId, group);
  else bingeGroups.delete(titleId);
}

export const bingeGroupFor = (titleId: string | undefined): string | null => bingeGroups.get(titleId ?? '') ?? null;
