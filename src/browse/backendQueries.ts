import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import type { ApiResponse } from '#/core/requests/requestClient';

export type InsightsRange = 'month' | 'year';
type HistoryFormat = 'csv' | 'json' | 'mal';

const segment = encodeURIComponent;

/**
 * Backend requests that screens make directly. Responses aren't validated here: each screen checks the fields it uses.
 * Title look-ups work without an account, insights and the history need one.
 */
function createBackendQueries(api: ApiClient) {
  const payload = async (path: string, params: Record<string, string> = {}): Promise<unknown> =>
    (await api.get(path, { params })).data.data;
  /** Resolves for every HTTP status, which the caller must check. Rejects only if there is no response. */
  const anyResponse = (path: string): Promise<ApiResponse<Record<string, unknown>>> =>
    api.get(path, { acceptAnyStatus: true });

  return {
    findOnTmdb: (imdbId: string) => payload(`/metadata/tmdb/find/${segment(imdbId)}`, { external_source: 'imdb_id' }),
    tmdbImages: (kind: 'movie' | 'tv', tmdbId: number) => payload(`/metadata/tmdb/${kind}/${tmdbId}/images`),
    tmdbSeason: (tmdbId: number, season: number) => payload(`/metadata/tmdb/tv/${tmdbId}/season/${season}`),
    detailsExtra: (type: string, imdbId: string) =>
      anyResponse(`/metadata/details-extra/${segment(type)}/${segment(imdbId)}`),
    episodeRatings: (imdbId: string) => anyResponse(`/metadata/series/${segment(imdbId)}/episode-ratings`),
    insights: (range: InsightsRange, timeZone?: string) =>
      payload('/insights', { range, ...(timeZone && { tz: timeZone }) }),
    exportHistory: async (format: HistoryFormat): Promise<string> =>
      (await api.getText('/user/history/export', { params: { format } })).data,
  };
}

export const backendQueries = createBackendQueries(apiClient);
