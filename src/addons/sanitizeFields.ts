import { isRecord } from '#/core/values/records';

/** Returns the value, corrected if possible, or undefined if it is invalid. */
export type FieldKind = (value: unknown) => unknown;
export type FieldKinds = Readonly<Record<string, FieldKind>>;

const isText = (value: unknown): value is string => typeof value === 'string';

/** For URLs and file ids, where a number is invalid. */
export const strictText: FieldKind = (value) => (isText(value) ? value : undefined);

/** Converts numbers, since add-ons often send a year, a rating or an id as one. */
export const text: FieldKind = (value) =>
  isText(value) ? value : typeof value === 'number' ? String(value) : undefined;

export const number: FieldKind = (value) => {
  const read = isText(value) && value.trim() !== '' ? Number(value) : value;
  return typeof read === 'number' && Number.isFinite(read) ? read : undefined;
};

export const textOrNumber: FieldKind = (value) => (isText(value) || typeof value === 'number' ? value : undefined);

export const list: FieldKind = (value) => (Array.isArray(value) ? value : undefined);

export const texts: FieldKind = (value) => {
  if (!Array.isArray(value)) return undefined;
  return value.every(isText) ? value : value.filter(isText);
};

export const recordOf =
  (kinds: FieldKinds): FieldKind =>
  (value) =>
    isRecord(value) ? sanitizeFields(value, kinds) : undefined;

export const recordsOf =
  (kinds: FieldKinds): FieldKind =>
  (value) => {
    if (!Array.isArray(value)) return undefined;
    const checked = value.filter(isRecord).map((one) => sanitizeFields(one, kinds));
    return checked.length === value.length && checked.every((one, place) => one === value[place]) ? value : checked;
  };

/**
 * Corrects or removes invalid fields that `kinds` lists, and keeps all others. Returns the same object if nothing was
 * wrong.
 */
export function sanitizeFields<Shape extends object>(given: object, kinds: FieldKinds): Shape {
  const fields = given as Record<string, unknown>;
  let corrected: Record<string, unknown> | undefined;
  for (const name in kinds) {
    const value = fields[name];
    if (value === undefined) continue;
    const checked = kinds[name]?.(value);
    if (checked === value) continue;
    corrected ??= { ...fields };
    if (checked === undefined) delete corrected[name];
    else corrected[name] = checked;
  }
  return (corrected ?? fields) as Shape;
}
