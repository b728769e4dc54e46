import { isRecord } from '#/core/values/records';

/** Returns the value, corrected if possible, or undefined if it is invalid. */
export type FieldSanitizer = (value: unknown) => unknown;
export type FieldSanitizers = Readonly<Record<string, FieldSanitizer>>;

const isText = (value: unknown): value is string => typeof value === 'string';

/** For URLs and file ids, where a number is invalid. */
export const strictText: FieldSanitizer = (value) => (isText(value) ? value : undefined);

/** Converts numbers, since add-ons often send a year, a rating or an id as one. */
export const text: FieldSanitizer = (value) =>
  isText(value) ? value : typeof value === 'number' ? String(value) : undefined;

export const number: FieldSanitizer = (value) => {
  const read = isText(value) && value.trim() !== '' ? Number(value) : value;
  return typeof read === 'number' && Number.isFinite(read) ? read : undefined;
};

export const textOrNumber: FieldSanitizer = (value) => (isText(value) || typeof value === 'number' ? value : undefined);

export const list: FieldSanitizer = (value) => (Array.isArray(value) ? value : undefined);

export const texts: FieldSanitizer = (value) => {
  if (!Array.isArray(value)) return undefined;
  return value.every(isText) ? value : value.filter(isText);
};

export const recordOf =
  (sanitizers: FieldSanitizers): FieldSanitizer =>
  (value) =>
    isRecord(value) ? sanitizeFields(value, sanitizers) : undefined;

export const recordsOf =
  (sanitizers: FieldSanitizers): FieldSanitizer =>
  (value) => {
    if (!Array.isArray(value)) return undefined;
    const checked = value.filter(isRecord).map((one) => sanitizeFields(one, sanitizers));
    return checked.length === value.length && checked.every((one, index) => one === value[index]) ? value : checked;
  };

/**
 * Corrects or removes invalid fields that `sanitizers` lists, and keeps all others. Returns the same object if nothing
 * was wrong.
 */
export function sanitizeFields<Shape extends object>(given: object, sanitizers: FieldSanitizers): Shape {
  const fields = given as Record<string, unknown>;
  let corrected: Record<string, unknown> | undefined;
  for (const name in sanitizers) {
    const value = fields[name];
    if (value === undefined) continue;
    const checked = sanitizers[name]?.(value);
    if (checked === value) continue;
    corrected ??= { ...fields };
    if (checked === undefined) delete corrected[name];
    else corrected[name] = checked;
  }
  return (corrected ?? fields) as Shape;
}
