import { type Clock, systemClock, wait } from '#/core/clock';
import { type ApiClient, type ApiEnvelope, type ApiRequestOptions, apiClient } from '#/core/requests/apiClient';
import { isRefusal } from '#/core/requests/apiFailure';
import { requireField } from '#/core/requests/backendResponse';
import { MAX_RATE_LIMIT_WAIT_MS, RATE_LIMIT_WAIT_MS } from '#/core/requests/retryDelays';
import { asRecord, textsIn } from '#/core/values/records';
import { failureStatus } from '../failureStatus';
import type { HistoryItem, HistoryUpdateSource } from '../history/historyItem';
import { isPushableHistoryItem } from '../history/historyProgressRules';
import { historyWriteBody, nowPlayingBody } from '../history/historyWireBodies';
import type { LibraryItem } from '../items/libraryItem';
import { isPushableLibraryRow } from '../items/libraryRowRules';
import { libraryWireRow } from '../items/libraryWireRow';
import { syncableLibraryItems } from '../items/syncableLibraryItems';
import { checkHistoryWrite } from './historyWriteCheck';
import { type LibraryPushReply, libraryPushBatches, mergeLibraryPushReplies } from './libraryPushReplies';

const RATE_LIMIT_RETRIES = 2;
const MAX_SINGLE_REFUSALS = 5;

interface EpisodeMarkBody {
  imdbId: string;
  watched: boolean;
  isMark?: true;
  episodes: { season: number; episode: number; runtimeSeconds?: number }[];
  title?: string;
  poster?: string;
  clientUpdatedAt?: string;
}

/** Parses a Retry-After header, which holds seconds or a date. */
function retryAfterMs(value: string | undefined, now: number): number | undefined {
  if (!value) return undefined;
  const seconds = Number(value);
  if (Number.isFinite(seconds)) return Math.max(0, seconds * 1000);
  const until = Date.parse(value);
  return Number.isFinite(until) ? Math.max(0, until - now) : undefined;
}

const pathOf = (...parts: string[]) => `/${parts.map(encodeURIComponent).join('/')}`;

/**
 * Requests for a profile's data on the backend. Failures are thrown to the caller, which keeps the write queued.
 *
 * Writes carry the time of the edit, so that a late or repeated one doesn't undo later edits.
 */
export function createSyncService(api: ApiClient, clock: Clock = systemClock) {
  /** Waits and retries if the backend responds with 429. */
  async function postWithRetry(path: string, body: unknown, options?: ApiRequestOptions): Promise<ApiEnvelope> {
    for (let attempt = 0; ; attempt++) {
      try {
        return (await api.post(path, body, options)).data;
      } catch (error) {
        if (failureStatus(error) !== 429 || attempt === RATE_LIMIT_RETRIES) throw error;
        const { headers } = (error as { response: { headers: Readonly<Record<string, string>> } }).response;
        const asked = retryAfterMs(headers['retry-after'], clock.now());
        await wait(clock, Math.min(asked ?? RATE_LIMIT_WAIT_MS * 2 ** attempt, MAX_RATE_LIMIT_WAIT_MS));
      }
    }
  }

  async function requireSuccess(response: Promise<{ data: ApiEnvelope }>, message: string): Promise<void> {
    if ((await response).data.success !== true) throw new Error(message);
  }

  /**
   * If the backend refuses a batch, sends it in halves, down to the single refused titles. Gives up on the rest if
   * MAX_SINGLE_REFUSALS titles were refused and none was accepted.
   */
  async function pushTitles(titles: readonly LibraryItem[], profileId: string): Promise<LibraryPushReply[]> {
    const replies: LibraryPushReply[] = [];
    const refused: string[] = [];
    async function push(part: readonly LibraryItem[]): Promise<void> {
      try {
        const response = await postWithRetry('/sync/library', { library: part.map(libraryWireRow), profileId });
        replies.push(response as LibraryPushReply);
      } catch (error) {
        if (!isRefusal(error)) throw error;
        if (part.length === 1 || (replies.length === 0 && refused.length >= MAX_SINGLE_REFUSALS)) {
          refused.push(...part.map(({ imdbId }) => imdbId));
          return;
        }
        const half = Math.ceil(part.length / 2);
        await push(part.slice(0, half));
        await push(part.slice(half));
      }
    }
    await push(titles);
    return [...replies, { refused }];
  }

  const ofProfile = (profileId: string): ApiRequestOptions => ({ headers: { 'X-Profile-Id': profileId } });

  return {
    /** Resolves to null if there was nothing to send. */
    async pushLibrary(items: readonly LibraryItem[], profileId: string | null): Promise<LibraryPushReply | null> {
      const rows = syncableLibraryItems(items).filter(isPushableLibraryRow);
      if (!profileId) return null;
      const replies: LibraryPushReply[] = [];
      for (const batch of libraryPushBatches(rows)) {
        replies.push(...(await pushTitles(batch, profileId)));
      }
      return mergeLibraryPushReplies(replies);
    },

    async removeFromLibrary(imdbId: string, profileId: string, clientUpdatedAt?: string): Promise<void> {
      await api.delete(pathOf('user', 'library', imdbId), { params: { profileId }, data: { clientUpdatedAt } });
    },

    async leaveWatchlist(imdbId: string, profileId: string, clientUpdatedAt: string): Promise<void> {
      const path = `${pathOf('user', 'library', imdbId)}/watchlist`;
      await api.patch(path, { value: false, clientUpdatedAt }, { params: { profileId } });
    },

    /** Resolves to false if the row was deleted after the save. */
    async pushHistoryItem(
      row: HistoryItem,
      profileId: string | null,
      updateSource?: HistoryUpdateSource,
    ): Promise<boolean> {
      if (!profileId || !isPushableHistoryItem(row)) return true;
      const body = historyWriteBody(row, profileId, updateSource ?? null);
      // The user may have left the film by closing the tab, so the last save has to outlive the page.
      const response = await postWithRetry('/user/history', body, { outlivesPage: updateSource === 'exit' });
      return checkHistoryWrite(response, row, updateSource);
    },

    reportNowPlaying(row: HistoryItem, profileId: string, positionSeconds: number, rewatch = false): Promise<void> {
      const body = nowPlayingBody(row, profileId, positionSeconds, rewatch);
      const ignore = () => {};
      // Failures don't matter, since the next report follows soon.
      return api.post('/user/history/playing', body, ofProfile(profileId)).then(ignore, ignore);
    },

    markEpisodes: (body: EpisodeMarkBody, profileId: string) =>
      requireSuccess(api.post('/user/history/mark', body, ofProfile(profileId)), 'history mark was not applied'),

    unwatchMovie: (imdbId: string, profileId: string, clientUpdatedAt?: string) =>
      requireSuccess(
        api.patch(
          `${pathOf('user', 'library', imdbId)}/watched`,
          { watched: false, mediaType: 'movie', clientUpdatedAt },
          ofProfile(profileId),
        ),
        'unwatch was not applied',
      ),

    async clearHistory(profileId: string | null, clientUpdatedAt?: string): Promise<void> {
      if (profileId) await api.delete('/user/history', { params: { profileId }, data: { clientUpdatedAt } });
    },

    /** Without `season` and `episode`, deletes all unfinished rows of the title. */
    async deleteHistoryItem(
      imdbId: string,
      season: number | null | undefined,
      episode: number | null | undefined,
      profileId: string | null,
      clientUpdatedAt?: string,
      isMark?: true,
    ): Promise<void> {
      // Without an id, the request would delete the whole history.
      if (!profileId || !imdbId) return;
      await api.delete(pathOf('user', 'history', imdbId), {
        params: { profileId, season, episode },
        data: { clientUpdatedAt, isMark },
      });
    },

    async getCwDismissals(profileId: string): Promise<unknown> {
      const response = await api.get<{ dismissals?: unknown }>('/user/continue-watching/dismissals', {
        params: { profileId },
      });
      return response.data.data?.dismissals;
    },

    /** Ids of titles that the user has hidden from the calendar. */
    async pullCalendarHidden(profileId: string): Promise<string[]> {
      const { data } = await api.get('/user/library/calendar-hidden', { params: { profileId } });
      const { imdbIds } = asRecord(data.data);
      requireField(Array.isArray(imdbIds), 'a list of hidden titles');
      return textsIn(imdbIds);
    },
  };
}

export type SyncService = ReturnType<typeof createSyncService>;

export const syncService = createSyncService(apiClient);
