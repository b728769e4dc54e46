import { clamp } from '#/core/values/numbers';
import { omitNullish } from '#/core/values/records';
import type { LibraryItem } from './libraryItem';
import { wireTitle } from './wireTitle';
import { parseRuntimeMinutes, parseYear } from './yearAndRuntimeParsing';

const MAX_URL_LENGTH = 1000;

const urlOf = (value: unknown) =>
  typeof value === 'string' && value.length <= MAX_URL_LENGTH && /^https?:\/\/\S+$/i.test(value) ? value : undefined;

const numberWithin = (value: unknown, low: number, high: number) =>
  typeof value === 'number' && Number.isFinite(value) ? clamp(value, low, high) : undefined;

const textsOf = (value: unknown, count: number, length: number) =>
  Array.isArray(value) ? value.slice(0, count).map((text) => String(text).slice(0, length)) : undefined;

/** Leaves out empty fields, which would clear another device's values. */
function omitEmptyUserFields<Row extends { userRating?: unknown; notes?: unknown; tags?: unknown }>(row: Row): Row {
  const { userRating, notes, tags, ...rest } = row;
  return {
    ...rest,
    ...(userRating != null && { userRating }),
    ...(typeof notes === 'string' && notes !== '' && { notes }),
    ...(Array.isArray(tags) && tags.length > 0 && { tags }),
  } as Row;
}

/** The row to send, within the limits of the backend and without null fields. */
export function libraryWireRow(item: LibraryItem): Record<string, unknown> {
  const row = {
    ...item,
    title: wireTitle(item.title),
    year: parseYear(item.year),
    runtime: parseRuntimeMinutes(item.runtime),
    poster: urlOf(item.poster),
    backdrop: urlOf(item.backdrop),
    rating: numberWithin(item.rating, 0, 10),
    userRating: numberWithin(typeof item.userRating === 'number' ? Math.round(item.userRating) : undefined, 1, 10),
    genres: textsOf(item.genres, 20, 50),
    tags: textsOf(item.tags, 50, 100),
    notes: typeof item.notes === 'string' ? item.notes.slice(0, 5000) : undefined,
  };
  return omitNullish(omitEmptyUserFields(row));
}
