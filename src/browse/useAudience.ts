import { useEffect, useEffectEvent, useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import type { CatalogItem } from '#/addons/addonTypes';
import { mapWithConcurrency } from '#/addons/catalogs/mapWithConcurrency';
import { catalogService, type KidBlock } from '#/addons/titles/catalogService';
import { isKidGenre, isKidSafeMeta } from '#/addons/titles/kidSafe';
import { backendOnline } from '#/core/requests/backendOnline';
import { useWhenOnline } from '#/core/requests/useWhenOnline';

/** Another text whenever what was loaded for whoever watched before must not be seen any more. */
export const useAudience = (): string =>
  useProfiles(({ activeProfile }) => `${activeProfile?.id ?? ''}|${activeProfile?.isKid ? 'kid' : 'all'}`);

interface ListedTitle {
  imdbId?: string | null | undefined;
  type?: string | undefined;
  title?: string | null | undefined;
  genres?: readonly string[] | undefined;
}

const AT_A_TIME = 6;
/** What a record says of itself counts also where nothing can be looked up. */
const seemsSafe = ({ imdbId, title, genres }: ListedTitle) => !!imdbId && isKidSafeMeta({ name: title, genres });
/** Of a title that nothing was ever found out about. */
const isForKids = ({ genres }: ListedTitle) => genres?.some(isKidGenre) ?? false;
const keyOf = ({ type, imdbId }: ListedTitle) => `${type ?? 'movie'}|${imdbId}`;

/**
 * Lists that come from a library, a tracker or the backend are not filtered as catalogues are. On a kid's profile a
 * title of theirs shows only once it has been looked up, now or earlier, and is not blocked, or where it can't be and
 * names a genre for kids itself; one without an id never does. What other people have named must also have been found:
 * it may come from an add-on that this device does not have.
 */
export function useCheckedTitles<Title extends ListedTitle>(
  titles: readonly Title[],
  namedBy: 'user' | 'others' = 'user',
) {
  const isKid = useProfiles(({ activeProfile }) => activeProfile?.isKid ?? false);
  const [blocked, setBlocked] = useState<ReadonlyMap<string, KidBlock>>(new Map());
  const [returns, setReturns] = useState(0);
  const candidates = isKid ? titles.filter(seemsSafe) : [];
  const wanted = [...new Set(candidates.map(keyOf))].join('\n');
  const isAllowed = useEffectEvent((key: string) => blocked.get(key) === false);
  useWhenOnline(() => {
    if ([...blocked.values()].includes(undefined)) setReturns(returns + 1);
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: a connection that is back may tell more
  useEffect(() => {
    if (!wanted) return;
    let isCurrent = true;
    const unchecked = wanted.split('\n').filter((key) => !isAllowed(key));
    void mapWithConcurrency(unchecked, AT_A_TIME, async (key) => {
      if (!isCurrent) return;
      const bar = key.indexOf('|');
      const title = [key.slice(0, bar), key.slice(bar + 1)] as const;
      const isBlocked =
        namedBy === 'others'
          ? !(await catalogService.isFoundForKids(...title))
          : await catalogService.findKidBlock(...title);
      if (!isCurrent) return;
      setBlocked((last) => new Map(last).set(key, isBlocked));
      // An add-on may be silent for a moment while everything else answers.
      if (isBlocked === undefined) backendOnline.tryLater();
    });
    return () => {
      isCurrent = false;
    };
  }, [wanted, namedBy, returns]);

  const isShown = (title: Title) => blocked.has(keyOf(title)) && !(blocked.get(keyOf(title)) ?? !isForKids(title));

  return {
    allowed: isKid ? candidates.filter(isShown) : titles,
    /** More may come, so an empty list is not yet to be called empty. */
    isChecking: candidates.some((title) => !blocked.has(keyOf(title))),
  };
}

export const useAllowedTitles = <Title extends ListedTitle>(
  titles: readonly Title[],
  namedBy?: 'others',
): readonly Title[] => useCheckedTitles(titles, namedBy).allowed;

/** For cards that come from elsewhere than a catalogue. */
export function useAllowedItems(items: readonly CatalogItem[]): CatalogItem[] {
  const titles = items.map((item) => ({ imdbId: item.id, type: item.type, title: item.name, item }));
  return useAllowedTitles(titles).map(({ item }) => item);
}
