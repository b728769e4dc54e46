import type { AddonMeta } from '#/addons/addonTypes';
import type { PosterSources } from '#/cards/artwork/imageAddresses';
import type { Clock } from '#/core/clock';
import type { NetworkState } from '#/core/network';
import type { OperationFailure } from '#/core/reports/failures';
import type { deviceFiles } from '#/platform/storage/files';
import type { DownloadEngine } from '#/platform/transfers/downloads';
import type { DownloadStore } from '../downloadStore';

export interface ManagerServices {
  engine: DownloadEngine;
  files: typeof deviceFiles;
  records: DownloadStore;
  clock: Clock;
  isCompanionOnline(): boolean;
  watchNetwork(listener: (state: NetworkState) => void): unknown;
  posterSources(title: { imdbId: string; poster?: string }): PosterSources;
  /** Null if the metadata can't be loaded, or the active profile is a kid's and the title isn't for kids. */
  getMetadata(type: string, id: string): Promise<AddonMeta | null>;
  /** Stores the series' list of episodes, unless the stored one is recent. */
  storeEpisodes(imdbId: string): Promise<unknown>;
  requestNotificationPermission(): void;
  report(stage: 'download' | 'download_start', failure: OperationFailure | undefined): void;
}

/** Ignores errors. For files that no record needs any more, or that the next download overwrites. */
export const deleteQuietly = (files: ManagerServices['files'], path: string): Promise<void> =>
  files.delete(path).catch(() => {});
