/** Whether a profile shows a season's look. */
export interface SeasonalSetting {
  id: string;
  state: 'on' | 'off';
}

/**
 * Returns the given object itself, with any extra fields, or null if a field is invalid. An empty
 * `id` passes.
 */
export function cleanSeasonal(value: unknown): SeasonalSetting | null {
  if (typeof value !== 'object' || value === null) return null;
  const { id, state } = value as Record<string, unknown>;
  return typeof id === 'string' && (state === 'on' || state === 'off') ? (value as SeasonalSetting) : null;
}
