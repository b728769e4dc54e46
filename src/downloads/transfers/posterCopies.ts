import { createSingleFlight } from '#/core/caching';
import { loggableText } from '../downloadErrors';
import type { DownloadRequest } from '../downloadTypes';
import { deleteQuietly, type ManagerServices } from './managerServices';
import { artFileName, downloadsFolder, fileUri } from './transferRules';

type PosterInfo = Pick<DownloadRequest, 'profileId' | 'imdbId' | 'poster'>;

/** Keeps a copy of each downloaded title's poster for offline use, shared by its episodes and by all profiles. */
export function createPosterCopies({ engine, files, records, posterSources }: ManagerServices, notify: () => void) {
  const folder = fileUri(`${downloadsFolder(engine.documentsFolder)}/art`);
  /** Prevents two episodes from writing the same file at once. */
  const share = createSingleFlight<boolean>();

  async function copy(address: string, path: string): Promise<boolean> {
    // If the check fails, the copy may exist, so it isn't overwritten.
    const isThere = await files.exists(path).catch(() => null);
    if (isThere !== false) return isThere === true;
    try {
      await files.makeFolder(folder);
      const status = await files.fetch(address, path);
      if (status >= 200 && status <= 299) return true;
    } catch (error) {
      console.warn('[downloads] poster copy failed:', loggableText(error));
    }
    await deleteQuietly(files, path);
    return false;
  }

  async function releaseArt(path: string): Promise<void> {
    if (!records.listEveryProfile().some(({ posterPath }) => posterPath === path)) await deleteQuietly(files, path);
  }

  /** Returns the path of the copy, or undefined if neither of the poster's URLs can be loaded. */
  async function copyPoster({ imdbId, poster }: PosterInfo): Promise<string | undefined> {
    const { uri, fallbackUri } = posterSources({ imdbId, poster });
    for (const address of [uri, fallbackUri]) {
      if (!address || !/^https?:\/\//i.test(address)) continue;
      const path = `${folder}/${artFileName(imdbId, address)}`;
      if (await share(path, () => copy(address, path))) return path;
    }
    return undefined;
  }

  async function ensureArt(title: PosterInfo): Promise<void> {
    const { profileId, imdbId } = title;
    const path = await copyPoster(title);
    if (!path) return;
    const ofTitle = records.list(profileId).filter((record) => record.imdbId === imdbId);
    const others = ofTitle.filter(({ posterPath }) => posterPath !== path);
    for (const record of others) records.upsert(profileId, { ...record, posterPath: path });
    notify();
    for (const { posterPath } of others) if (posterPath) await releaseArt(posterPath);
    // All downloads of the title were deleted during the fetch.
    if (ofTitle.length === 0) await releaseArt(path);
  }

  return { ensureArt, releaseArt };
}
