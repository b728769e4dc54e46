/** Unvalidated data with named fields. */
export type Fields = Record<string, unknown>;

/**
 * Class instances such as a Date pass too: among objects, only arrays are excluded.
 */
export const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const asRecord = (value: unknown): Fields => (isRecord(value) ? value : {});

/**
 * Zero, false and empty text stay: { a: 0, b: null } becomes { a: 0 }.
 */
export function omitNullish<Params extends object>(params: Params) {
  const present = Object.entries(params).filter(([, value]) => value !== undefined && value !== null);
  return Object.fromEntries(present) as { [Name in keyof Params]?: NonNullable<Params[Name]> };
}

/**
 * Other entries are dropped, so an index in the result may differ from the one in the input.
 */
export const recordsIn = (value: unknown): Fields[] => (Array.isArray(value) ? value.filter(isRecord) : []);

export const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];

export const textOrUndefined = (value: unknown) => (typeof value === 'string' ? value : undefined);

export const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);

/**
 * NaN and the infinities pass here, unlike in parseNumber.
 */
export const numberOrNull = (value: unknown): number | null => (typeof value === 'number' ? value : null);
