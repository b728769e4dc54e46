import { t } from '#/i18n/messages';
import type { AddonMeta } from '../addonTypes';

export const isMovieOrSeriesType = (type: string | null | undefined): boolean => type === 'movie' || type === 'series';

/** The types to request a title with. `isDeclared`: an add-on lists the type explicitly. */
export function metaTypeCandidates(type: string | null | undefined, isDeclared: boolean): string[] {
  if (!type) return ['series', 'movie'];
  return isMovieOrSeriesType(type) || isDeclared ? [type] : [type, 'series', 'movie'];
}

/** Whether the title's page looks like a channel's: it is neither film nor series, and has no episodes. */
export const usesChannelLayout = (type: string, meta: Pick<AddonMeta, 'videos'> | null | undefined): boolean =>
  !isMovieOrSeriesType(type) && !meta?.videos?.length;

/** Add-ons use "tv" for live channels. */
export const isLiveTvType = (type: string | null | undefined): boolean => type?.trim().toLowerCase() === 'tv';

/** Live channels and radio, which few add-ons have details of. */
export const isBroadcastType = (type: string | null | undefined): boolean =>
  isLiveTvType(type) || type === 'channel' || type === 'radio';

export function detailsTypeLabel(type: string | null | undefined): string {
  const name = (type ?? '').trim();
  if (type === 'movie') return t('Movie');
  if (!name || type === 'series') return t('Series');
  return isLiveTvType(name) ? t('TV') : name.charAt(0).toUpperCase() + name.slice(1);
}
