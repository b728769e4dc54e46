import { t } from '#/i18n/messages';
import { isFullImdbId } from '#/library/titles/fullImdbId';

interface TrackingChoice {
  imdbId: string | null;
  /** The title only has a catalogue's id, for which the backend must look up the IMDb id. */
  needsLookup: boolean;
}

/** Returns the IMDb id under which a title's progress and library entry are stored. */
export function trackingIdFor(routeId: string | null | undefined, metaImdbId?: string | null): TrackingChoice {
  if (isFullImdbId(routeId)) return { imdbId: routeId, needsLookup: false };
  if (isFullImdbId(metaImdbId)) return { imdbId: metaImdbId, needsLookup: false };
  return { imdbId: null, needsLookup: Boolean(routeId) };
}

export const trackingUnavailableReason = (): string =>
  t(
    'This title comes from a catalog that does not link to IMDb, so Kinzo cannot save progress or add it to your library. It still plays normally.',
  );
