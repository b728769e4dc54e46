import { type Message, message, t } from '#/i18n/messages';
import { resolveHomeRowId } from './homeRowIds';

/** Rows that exist without any add-on. */
export const STATIC_HOME_ROW_IDS = ['continue'] as const;
export const DEFAULT_HOME_ROW_ORDER = ['continue', 'popularMovies', 'popularSeries', 'topMovies', 'topSeries'] as const;

/** Includes rows of earlier versions. */
const HOME_ROW_LABELS: Readonly<Record<string, Message>> = {
  continue: message('Continue Watching'),
  popularMovies: message('Trending Movies'),
  popularSeries: message('Trending Shows'),
  topMovies: message('Top Movies'),
  topSeries: message('Top Shows'),
};

function cleanIds(list: unknown): string[] {
  if (!Array.isArray(list)) return [];
  return [...new Set(list.filter((id): id is string => typeof id === 'string' && id !== ''))];
}

/**
 * Removes invalid ids from a stored order. Given the available rows, it also replaces ids of earlier versions,
 * removes rows that no longer exist and appends new ones.
 */
export function normalizeHomeRowOrder(order: unknown, available?: readonly string[]): string[] {
  const ids = cleanIds(order);
  if (!available) return ids;
  const placed = ids.map((id) => resolveHomeRowId(id, available)).filter((id) => id !== undefined);
  return [...new Set([...placed, ...available])];
}

/** Given the available rows, replaces ids of earlier versions. */
export function normalizeHiddenHomeRows(hidden: unknown, available: readonly string[] = []): string[] {
  return [...new Set(cleanIds(hidden).map((id) => resolveHomeRowId(id, available) ?? id))];
}

export function visibleHomeRows(order: unknown, hidden: unknown, available: readonly string[]): string[] {
  const off = normalizeHiddenHomeRows(hidden, available);
  return normalizeHomeRowOrder(order, available).filter((id) => !off.includes(id));
}

/** `hidden` must come from `normalizeHiddenHomeRows`, which replaces ids of earlier versions. */
export function toggleHiddenHomeRow(hidden: unknown, id: string): string[] {
  const ids = cleanIds(hidden);
  return ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];
}

/** Swaps a row with the one above (-1) or below (+1). */
export function moveHomeRow(order: unknown, id: string, delta: -1 | 1): string[] {
  const ids = cleanIds(order);
  const from = ids.indexOf(id);
  const other = ids[from + delta];
  if (from < 0 || other === undefined) return ids;
  ids[from] = other;
  ids[from + delta] = id;
  return ids;
}

export function homeRowLabel(id: string, labels: Readonly<Record<string, string>>): string {
  return labels[id] ?? t(HOME_ROW_LABELS[id] ?? message('Catalog'));
}
