import type { Context } from 'hono';
import { AnyObject, readBody } from './body';

export type Input = Record<string, unknown>;

export const isRecord = (value: unknown): value is Input =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Unchecked; routes with a schema use `readBody`. */
export const bodyOf = (context: Context): Promise<Input> => readBody(context, AnyObject);

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** A whole number that isn't negative, also when it stands as text in a query. */
export function countOf(value: unknown): number | undefined {
  const number = typeof value === 'string' && /^\d{1,15}$/.test(value) ? Number(value) : value;
  return typeof number === 'number' && Number.isSafeInteger(number) && number >= 0 ? number : undefined;
}
