import { t } from '#/i18n/messages';
import type { AddonMeta } from '../addonTypes';

export const isMovieOrSeriesType = (type: string | null | undefined): boolean => type === 'movie' || type === 'series';

/** The types under which to ask for a title. `isDeclared`: some add-on says that it knows the type. */
export function metaTypeCandidates(type: string | null | undefined, isDeclared: boolean): string[] {
  if (!type) return ['series', 'movie'];
  return isMovieOrSeriesType(type) || isDeclared ? [type] : [type, 'series', 'movie'];
}

/** A title without episodes that isn't a film: something that is simply switched on. */
export const usesChannelLayout = (type: string, meta: Pick<AddonMeta, 'videos'> | null | undefined): boolean =>
  !isMovieOrSeriesType(type) && !meta?.videos?.length;

/** Add-ons give their live channels this type. */
export const isLiveTvType = (type: string | null | undefined): boolean => type?.trim().toLowerCase() === 'tv';

/** What is tuned in to rather than chosen for its story: few add-ons can tell anything about it. */
export const isBroadcastType = (type: string | null | undefined): boolean =>
  isLiveTvType(type) || type === 'channel' || type === 'radio';

export function detailsTypeLabel(type: string | null | undefined): string {
  const name = (type ?? '').trim();
  if (type === 'movie') return t('Movie');
  if (!name || type === 'series') return t('Series');
  return isLiveTvType(name) ? t('TV') : name.charAt(0).toUpperCase() + name.slice(1);
}
