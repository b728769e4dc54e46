/** Outside data with named fields, none of them checked yet. */
export type Fields = Record<string, unknown>;

export const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Anything that is no record reads as one without fields. */
export const asRecord = (value: unknown): Fields => (isRecord(value) ? value : {});
