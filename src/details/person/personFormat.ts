import type { CatalogItem } from '#/addons/addonTypes';
import type { PersonCredit } from '#/addons/titles/catalogService';
import { isImdbId } from '#/browse/home/hero/heroArt';
import { dateText, SHORT_MONTHS } from '#/i18n/localNames';

type Text = string | null | undefined;

/** Returns as much of the date as is known: "12 May 1975", "May 1975" or "1975". */
export function formatPersonDate(text: Text): string | null {
  const [, year, month, day] = /^(\d{4})(?:-(\d{1,2}))?(?:-(\d{1,2}))?/.exec(text?.trim() ?? '') ?? [];
  if (!year) return null;
  if (!SHORT_MONTHS[Number(month) - 1]) return year;
  const hasDay = Number(day) >= 1 && Number(day) <= 31;
  return dateText(hasDay ? `${year}-${month}-${day}` : `${year}-${month}`);
}

export function formatPersonLifeLine(birthday: Text, deathday: Text, placeOfBirth: Text): string | null {
  const born = formatPersonDate(birthday);
  const died = formatPersonDate(deathday);
  const place = placeOfBirth?.trim();
  const origin = born ? `Born ${born}${place ? ` in ${place}` : ''}` : place && `From ${place}`;
  return [origin, died && `Died ${died}`].filter(Boolean).join(' · ') || null;
}

export function initialsOf(name: string): string {
  const [first = '', ...others] = name.trim().split(/\s+/);
  const initial = (word = '') => [...word][0] ?? '';
  return (initial(first) + initial(others.at(-1))).toUpperCase();
}

/** Returns the titles that have a page, without duplicates. */
export function knownForTitles(credits: readonly PersonCredit[]): CatalogItem[] {
  const titles = new Map<string, CatalogItem>();
  for (const { imdbId: id, type, title: name, poster, year, rating } of credits) {
    if (!isImdbId(id) || titles.has(id)) continue;
    titles.set(id, {
      id,
      type,
      name,
      poster: poster ?? undefined,
      year: year ?? undefined,
      releaseInfo: year?.toString(),
      imdbRating: rating?.value?.toString(),
    });
  }
  return [...titles.values()];
}
