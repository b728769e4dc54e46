/** Outside data with named fields, none of them checked yet. */
export type Fields = Record<string, unknown>;

export const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Anything that is no record reads as one without fields. */
export const asRecord = (value: unknown): Fields => (isRecord(value) ? value : {});

/** Without the fields that are null or undefined: routes take a missing value as no value at all. */
export function omitNullish<Params extends object>(params: Params) {
  const present = Object.entries(params).filter(([, value]) => value !== undefined && value !== null);
  return Object.fromEntries(present) as { [Name in keyof Params]?: NonNullable<Params[Name]> };
}

/** The records of a list. Anything that is no list has none. */
export const recordsIn = (value: unknown): Fields[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/** The texts of a list. Anything that is no list has none. */
export const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];

export const textOrNothing = (value: unknown) => (typeof value === 'string' ? value : undefined);

export const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);

export const numberOrNull = (value: unknown): number | null => (typeof value === 'number' ? value : null);
