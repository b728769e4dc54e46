import { isRecord } from '#/core/values/records';

/** What a field must be: the value as it is or put right, and nothing for one that can't be what is meant. */
export type FieldKind = (value: unknown) => unknown;
export type FieldKinds = Readonly<Record<string, FieldKind>>;

const isText = (value: unknown): value is string => typeof value === 'string';

/** For addresses and ids of files: a number in their place is none. */
export const textAlone: FieldKind = (value) => (isText(value) ? value : undefined);

/** Add-ons often send a year, a rating or an id as a number. */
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
    isRecord(value) ? checkedFields(value, kinds) : undefined;

export const recordsOf =
  (kinds: FieldKinds): FieldKind =>
  (value) => {
    if (!Array.isArray(value)) return undefined;
    const checked = value.filter(isRecord).map((one) => checkedFields(one, kinds));
    return checked.length === value.length && checked.every((one, place) => one === value[place]) ? value : checked;
  };

/**
 * A stranger's record with the named fields as the app expects them, and all others untouched. It is the very same
 * record when nothing was wrong.
 */
export function checkedFields<Shape extends object>(given: object, kinds: FieldKinds): Shape {
  const fields = given as Record<string, unknown>;
  let mended: Record<string, unknown> | undefined;
  for (const name in kinds) {
    const value = fields[name];
    if (value === undefined) continue;
    const right = kinds[name]?.(value);
    if (right === value) continue;
    mended ??= { ...fields };
    if (right === undefined) delete mended[name];
    else mended[name] = right;
  }
  return (mended ?? fields) as Shape;
}
