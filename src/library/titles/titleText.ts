import { parseTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { parseYear } from '../items/yearAndRuntimeParsing';

export const yearFrom = (value: unknown): number | null => parseYear(value) ?? null;

/** The year of the earliest release. */
export function firstAiredYear(episodes: readonly { released?: unknown }[] | null | undefined): number | null {
  const times = (episodes ?? []).map(({ released }) => parseTime(released)).filter((at) => at !== undefined);
  return times.length > 0 ? yearFrom(new Date(Math.min(...times)).toISOString()) : null;
}

interface YearLineInput {
  type?: string | null;
  metaYear?: unknown;
  itemYear?: unknown;
  firstAired?: unknown;
}

/** "2014 · Series" */
export function cardYearLine({ type, metaYear, itemYear, firstAired }: YearLineInput): string {
  const year = yearFrom(metaYear) ?? yearFrom(itemYear) ?? yearFrom(firstAired);
  return [year, type === 'movie' ? t('Movie') : t('Series')].filter(Boolean).join(' · ');
}

export function cardTitle({ metaTitle, itemTitle }: { metaTitle?: unknown; itemTitle?: unknown }): string {
  const metaName = typeof metaTitle === 'string' ? metaTitle.trim() : '';
  return metaName || (typeof itemTitle === 'string' ? itemTitle : '');
}

const SMALL_WORDS = ['the', 'a', 'an', 'of', 'and', 'de', 'het', 'een'];

/** A card's text while it has no poster, such as "NH" for "Night Harbour". */
export function titleInitials(title: string): string {
  const all = title.match(/[\p{L}\p{N}]+/gu) ?? [];
  const telling = all.filter((word) => !SMALL_WORDS.includes(word.toLowerCase()));
  const [first, ...more] = (telling.length > 0 ? telling : all).map((word) => [...word]);
  return first ? `${first[0]}${more.at(-1)?.[0] ?? first[1] ?? ''}`.toUpperCase() : '?';
}
