import { isAnimeCatalogId } from '../episodes/animeRefs';

const trimmed = (text: unknown) => (typeof text === 'string' ? text.trim() : '');

/** The title to store in the history. In anime catalogues each season has its own name, so the show's name is used. */
export function historyTitleFor(
  catalogId: string | null | undefined,
  name: unknown,
  /** The show's name on IMDb. */
  trackedTitle: unknown,
): string {
  const show = isAnimeCatalogId(catalogId) ? trimmed(trackedTitle) : '';
  return show || (typeof name === 'string' ? name : '');
}

/** The correct name for an anime that was saved under a season's name. Undefined if the user has renamed it. */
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
