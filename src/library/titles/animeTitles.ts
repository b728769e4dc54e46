import { isAnimeCatalogId } from '../episodes/animeRefs';

const trimmed = (text: unknown) => (typeof text === 'string' ? text.trim() : '');

/** Anime catalogues name each season; the history keeps the name of the whole show. */
export function historyTitleFor(
  catalogId: string | null | undefined,
  name: unknown,
  /** The show's name on IMDb. */
  trackedTitle: unknown,
): string {
  const show = isAnimeCatalogId(catalogId) ? trimmed(trackedTitle) : '';
  return show || (typeof name === 'string' ? name : '');
}

/** The name that a saved title should have had. One that the user chose stays. */
export function libraryTitleCorrection(
  libraryTitle: unknown,
  catalogId: string | null | undefined,
  catalogName: unknown,
  trackedTitle: unknown,
): string | undefined {
  const show = trimmed(trackedTitle);
  const saved = trimmed(libraryTitle);
  if (!isAnimeCatalogId(catalogId) || !show || saved === show) return undefined;
  return saved === '' || saved === trimmed(catalogName) ? show : undefined;
}
