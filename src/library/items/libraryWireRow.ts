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

/** The row to send, within the limits of the backend and without null fields. */
export function libraryWireRow(item: LibraryItem): Record<string, unknown> {
  return omitNullish({
    ...item,
    title: wireTitle(item.title),
    year: parseYear(item.year),
    runtime: parseRuntimeMinutes(item.runtime),
    poster: urlOf(item.poster),
    backdrop: urlOf(item.backdrop),
    rating: numberWithin(item.rating, 0, 10),
    userRating: numberWithin(typeof item.userRating === 'number' ? Math.round(item.userRating) : undefined, 1, 10),
    genres: textsOf(item.genres, 20, 50),
    // Empty tags and notes are left out, since they would clear another device's.
    tags: item.tags?.length ? textsOf(item.tags, 50, 100) : undefined,
    notes: (typeof item.notes === 'string' && item.notes.slice(0, 5000)) || undefined,
  });
}
