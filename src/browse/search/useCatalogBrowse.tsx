/*
 * Turns the installed catalogue rows and the user's choice into the selection and titles that a
 * browse screen shows. `selectionOf` resolves the choice against the rows on each render, and the
 * result is condensed into `requestKey`. When that key changes, the layout effect hands the new
 * selection to the pages store, whose items come back through `useStore`. The choose functions
 * only set `choice`, so loading follows from the changed key. A local genre is not part of the
 * key: it filters the titles already loaded.
 */
import { use, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useProfiles } from '#/account/ProfileProvider';
import { useAddons } from '#/addons/AddonProvider';
import { localGenreOptions, matchesLocalGenre } from '#/addons/catalogs/catalogChoices';
import { carryCatalogToType } from '#/addons/catalogs/catalogPaging';
import { buildBrowseCatalogRows, fetchCatalogPage } from '#/addons/catalogs/catalogRowService';
import { kidSafeRows } from '#/addons/titles/kidSafe';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { ScreenVisibilityContext, whenVisible } from '#/platform/views/navigation/screenVisibility';
import { useProfileKey } from '../useAllowedTitles';
import { type BrowseChoice, type BrowseScreen, choiceAfter, selectionOf } from './browseChoice';
import { createCatalogPagesStore } from './catalogPagesStore';

export type CatalogBrowse = ReturnType<typeof useCatalogBrowse>;

/** The user's choice among the installed catalogues, and the chosen catalogue's titles. */
export function useCatalogBrowse(screen: BrowseScreen, first: Partial<BrowseChoice>) {
  const isKid = useProfiles((state) => state.isKidMode);
  const installed = buildBrowseCatalogRows(useAddons((state) => state.addons));
  const rows = isKid ? kidSafeRows(installed) : installed;
  const profileKey = useProfileKey();
  const [choice, setChoice] = useState<BrowseChoice>({ type: '', rowKey: '', genre: '', localGenre: '', ...first });
  const visibility = use(ScreenVisibilityContext);
  // The initialiser keeps one store for the life of the component, so loaded pages survive
  // re-renders.
  const [pages] = useState(() => createCatalogPagesStore(fetchCatalogPage, () => whenVisible(visibility)));
  const { items, shape, loading, hasMore, hasFailed, stoppedForGenre } = useStore(pages.store);

  const selection = selectionOf(rows, choice, screen);
  const { row, genre, year, needsChoice } = selection;
  // A string, because `row` may be a new object on each render and would restart loading. The
  // profile key is included so that switching profiles reloads even the same catalogue.
  const requestKey = [profileKey, row?.key, row?.baseUrl, genre, year, needsChoice].join('|');
  const show = useEffectEvent(() => pages.show(row && !needsChoice ? { row, genre, year } : null));
  // A layout effect, so that titles never show under another catalogue's name.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new `rows` array with the same catalogue needs no reload
  useLayoutEffect(() => void show(), [requestKey]);
  // `pages` keeps its identity, so this cleanup runs on unmount and not between selections.
  useEffect(() => pages.end, [pages]);
  const localGenres = row && !row.supportsGenre ? localGenreOptions(items) : [];
  // A local genre that the loaded titles lack counts as none, but stays in `choice`. With 'Drama'
  // chosen and only 'Comedy' on offer this is '', until a later page brings 'Drama'.
  const localGenre = localGenres.includes(choice.localGenre) ? choice.localGenre : '';
  const loadMore = () => void pages.loadMore(localGenre);
  useWhenOnline(() => {
    if (hasFailed) loadMore();
  });
  const moveTo = (type: string, next: typeof row) => setChoice(choiceAfter(selection, choice.localGenre, type, next));

  return {
    ...selection,
    requestKey,
    shape,
    loading,
    hasMore,
    hasFailed,
    localGenres,
    localGenre,
    loadMore,
    hasStoppedEarly: stoppedForGenre === localGenre,
    hasRows: rows.length > 0,
    /** The requested catalogue no longer exists. */
    isChosenRowGone: !!choice.rowKey && choice.rowKey !== row?.key,
    items: localGenre ? items.filter((item) => matchesLocalGenre(item, localGenre)) : items,
    chooseType: (type: string) => moveTo(type, carryCatalogToType(rows, row, type)),
    chooseRow: (rowKey: string) =>
      moveTo(
        selection.type,
        rows.find(({ key }) => key === rowKey),
      ),
    chooseGenre: (next: string) => setChoice({ ...choice, genre: next }),
    chooseLocalGenre: (next: string) => setChoice({ ...choice, localGenre: next }),
  };
}
