import { useEffect, useEffectEvent, useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { mapWithConcurrency } from '#/addons/catalogs/mapWithConcurrency';
import { catalogService } from '#/addons/titles/catalogService';
import { isKidSafeMeta } from '#/addons/titles/kidSafe';

/** Another text whenever what was loaded for whoever watched before must not be seen any more. */
export const useAudience = (): string =>
  useProfiles(({ activeProfile }) => `${activeProfile?.id ?? ''}|${activeProfile?.isKid ? 'kid' : 'all'}`);

export interface ListedTitle {
  imdbId?: string | null | undefined;
  type?: string | undefined;
  title?: string | null | undefined;
  genres?: readonly string[] | undefined;
}

const AT_A_TIME = 6;
/** What a record says of itself counts also where nothing can be looked up. */
const seemsSafe = ({ imdbId, title, genres }: ListedTitle) => !!imdbId && isKidSafeMeta({ name: title, genres });
const keyOf = ({ type, imdbId }: ListedTitle) => `${type ?? 'movie'}|${imdbId}`;

/**
 * Lists that come from a library, a tracker or the backend are not filtered as catalogues are. On a kid's profile a
 * title of theirs shows only once it has been looked up and is not blocked; one without an id never does.
 */
export function useAllowedTitles<Title extends ListedTitle>(titles: readonly Title[]): readonly Title[] {
  const isKid = useProfiles(({ activeProfile }) => activeProfile?.isKid ?? false);
  const [allowed, setAllowed] = useState<ReadonlySet<string>>(new Set());
  const wanted = isKid ? [...new Set(titles.filter(seemsSafe).map(keyOf))].join('\n') : '';
  const isAllowed = useEffectEvent((key: string) => allowed.has(key));

  useEffect(() => {
    if (!wanted) return;
    let isCurrent = true;
    const unchecked = wanted.split('\n').filter((key) => !isAllowed(key));
    void mapWithConcurrency(unchecked, AT_A_TIME, async (key) => {
      const bar = key.indexOf('|');
      if (!isCurrent || (await catalogService.isKidBlocked(key.slice(0, bar), key.slice(bar + 1)))) return;
      if (isCurrent) setAllowed((known) => new Set(known).add(key));
    });
    return () => {
      isCurrent = false;
    };
  }, [wanted]);

  return isKid ? titles.filter((title) => allowed.has(keyOf(title))) : titles;
}
