import { isKidSafeMeta } from '#/addons/titles/kidSafe';
import { wait } from '#/core/clock';
import { mapWithConcurrency } from '#/core/mapWithConcurrency';
import type { DownloadRequest } from '../downloadTypes';
import type { ManagerServices } from './managerServices';
import { createPosterCopies } from './posterCopies';

const AT_A_TIME = 4;
/** Delay before a poster whose host failed is requested again. Short, since the user may be offline soon. */
const POSTER_RETRY_MS = 60_000;

type TitleInfo = Pick<DownloadRequest, 'imdbId' | 'type' | 'episode'>;

/** Stores what a downloaded title needs offline: its poster, its episodes, and whether it is for kids. */
export function createOfflineTitleData(services: ManagerServices, notify: () => void) {
  const { files, records, clock, getMetadata, storeEpisodes } = services;
  const { ensureArt, releaseArt } = createPosterCopies(services, notify);

  async function judge(profileId: string, { imdbId, type, episode }: TitleInfo): Promise<void> {
    // Add-ons for anime don't know IMDb ids, so an anime with such an id is also looked up as a film or series.
    const usualType = episode === undefined ? 'movie' : 'series';
    const meta =
      (await getMetadata(type, imdbId)) ?? (type === usualType ? null : await getMetadata(usualType, imdbId));
    if (!meta) return;
    const isForKids = isKidSafeMeta(meta);
    for (const record of records.list(profileId)) {
      if (record.imdbId === imdbId) records.upsert(profileId, { ...record, isForKids });
    }
    notify();
  }

  /** Home and the player need the list to find the next episode. */
  async function ensureEpisodes({ imdbId, type }: TitleInfo): Promise<void> {
    // Ignores errors, since `complete` tries again.
    if (type === 'series') await storeEpisodes(imdbId).catch(() => {});
  }

  /** True if the check fails, since the copy may exist. */
  const isCopied = async (path: string | undefined) => path !== undefined && files.exists(path).catch(() => true);

  async function copyArt(request: DownloadRequest): Promise<void> {
    await ensureArt(request);
    await wait(clock, POSTER_RETRY_MS);
    const record = records.get(request.profileId, request.key);
    if (record && !record.posterPath) await ensureArt(request);
  }

  return {
    releaseArt,

    prepare(request: DownloadRequest): void {
      void copyArt(request);
      void judge(request.profileId, request);
      void ensureEpisodes(request);
    },

    /** Retries what failed when the title was downloaded. */
    async complete(profileId: string): Promise<void> {
      const titles = new Map(records.list(profileId).map((record) => [record.imdbId, record]));
      await mapWithConcurrency([...titles.values()], AT_A_TIME, async (record) => {
        if (record.isForKids == null) await judge(profileId, record);
        if (!(await isCopied(record.posterPath))) await ensureArt({ ...record, profileId });
        await ensureEpisodes(record);
      });
    },
  };
}
