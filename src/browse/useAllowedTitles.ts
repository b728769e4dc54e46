import { useEffect, useEffectEvent, useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import type { CatalogItem } from '#/addons/addonTypes';
import { catalogService, type KidBlock } from '#/addons/titles/catalogService';
import { isKidGenre, isKidSafeMeta } from '#/addons/titles/kidSafe';
import { mapWithConcurrency } from '#/core/mapWithConcurrency';
import { backendOnline } from '#/core/requests/backendOnline';
import { useWhenOnline } from '#/core/requests/useWhenOnline';

/** Identifies the active profile and its kid mode. Data loaded under another key must not be shown. */
export const useProfileKey = (): string =>
  useProfiles(({ activeProfile }) => `${activeProfile?.id ?? ''}|${activeProfile?.isKid ? 'kid' : 'all'}`);

interface ListedTitle {
  imdbId?: string | null;
  type?: string;
  title?: string | null;
  genres?: readonly string[];
}

const AT_A_TIME = 6;
/** Checks the record's own title and genres, which works without a look-up. */
const seemsSafe = ({ imdbId, title, genres }: ListedTitle) => !!imdbId && isKidSafeMeta({ name: title, genres });
/** Decides about a title if looking it up in the add-ons gives no result. */
const isForKids = ({ genres }: ListedTitle) => genres?.some(isKidGenre) ?? false;
const keyOf = ({ type, imdbId }: ListedTitle) => `${type ?? 'movie'}|${imdbId}`;

/**
 * Filters titles for a kid's profile; other profiles see all of them. Lists from a library, a tracker or the backend
 * aren't filtered like catalogues, so each title is looked up here, and blocked ones are left out. A title that isn't
 * found is shown if its `genres` include one for kids. Titles from other users (`namedBy`) are hidden if they aren't
 * found, since they may come from an add-on that isn't installed here.
 */
export function useCheckedTitles<Title extends ListedTitle>(
  titles: readonly Title[],
  namedBy: 'user' | 'others' = 'user',
) {
  const isKid = useProfiles(({ activeProfile }) => activeProfile?.isKid ?? false);
  const [blocked, setBlocked] = useState<ReadonlyMap<string, KidBlock>>(new Map());
  const [retries, setRetries] = useState(0);
  const candidates = isKid ? titles.filter(seemsSafe) : [];
  const wanted = [...new Set(candidates.map(keyOf))].join('\n');
  const isAllowed = useEffectEvent((key: string) => blocked.get(key) === false);
  useWhenOnline(() => {
    if ([...blocked.values()].includes(undefined)) setRetries(retries + 1);
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: `retries` triggers a retry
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
      // An add-on may fail briefly while everything else works. `tryLater` makes `useWhenOnline` above retry.
      if (isBlocked === undefined) backendOnline.tryLater();
    });
    return () => {
      isCurrent = false;
    };
  }, [wanted, namedBy, retries]);

  const isShown = (title: Title) => blocked.has(keyOf(title)) && !(blocked.get(keyOf(title)) ?? !isForKids(title));

  return {
    allowed: isKid ? candidates.filter(isShown) : titles,
    /** Some titles aren't checked yet, so `allowed` may still grow. */
    isChecking: candidates.some((title) => !blocked.has(keyOf(title))),
  };
}

export const useAllowedTitles = <Title extends ListedTitle>(
  titles: readonly Title[],
  namedBy?: 'others',
): readonly Title[] => useCheckedTitles(titles, namedBy).allowed;

/** `useAllowedTitles` for `CatalogItem`s. A catalogue's own items don't need it, since they are filtered already. */
export function useAllowedItems(items: readonly CatalogItem[]): CatalogItem[] {
  const titles = items.map((item) => ({ imdbId: item.id, type: item.type, title: item.name, item }));
  return useAllowedTitles(titles).map(({ item }) => item);
}
