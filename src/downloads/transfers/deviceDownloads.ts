import { profileService } from '#/account/profileService';
import { catalogService } from '#/addons/titles/catalogService';
import { getPosterSources } from '#/cards/artwork/imageAddresses';
import { systemClock } from '#/core/clock';
import { CINEMETA_BASE_URL } from '#/core/constants';
import { watchNetwork } from '#/core/network';
import { reportOperationFailure } from '#/core/reports/telemetry';
import { storage } from '#/core/storage';
import { t } from '#/i18n/messages';
import { seriesEpisodeCache } from '#/library/episodes/seriesEpisodeCache';
import { isCompanionOnline } from '#/platform/launch';
import { deviceFiles } from '#/platform/storage/files';
import { downloadEngine, requestNotifications } from '#/platform/transfers/downloads';
import { createDownloadStore } from '../downloadStore';
import { isShownTo } from '../downloadTypes';
import { createDownloadManager } from './downloadManager';

const records = createDownloadStore(storage, systemClock);

downloadEngine.configure({
  progressEveryMs: 1000,
  networkCheck: `${CINEMETA_BASE_URL}/manifest.json`,
  logging: false,
  notifications: {
    grouped: true,
    title: 'Kinzo',
    get preparing() {
      return t('Preparing download…');
    },
    get transferring() {
      // The engine replaces {progress}.
      return t('Downloading… {progress}%', { progress: '{progress}' });
    },
    get paused() {
      return t('Paused');
    },
    get finished() {
      return t('Saved for offline');
    },
    /**
     * Whether a notification may name the download's title. Downloads continue while another profile is active, which
     * may not be allowed to see the title.
     */
    mayName({ key = '' }) {
      const record = records.get(profileService.getActiveProfileId() ?? '', key);
      return record !== undefined && isShownTo(profileService.getActiveProfileIsKid(), record);
    },
    get groupTitle() {
      return t('Kinzo downloads');
    },
    groupSummary: (count) => t('{count} downloading', { count: String(count) }),
  },
});

/** The download manager for all profiles, which lives as long as the app. */
export const downloadManager = createDownloadManager({
  engine: downloadEngine,
  files: deviceFiles,
  records,
  clock: systemClock,
  isCompanionOnline,
  watchNetwork,
  posterSources: getPosterSources,
  getMetadata: catalogService.getMetadata,
  storeEpisodes: seriesEpisodeCache.store,
  // Ignores errors, since downloads work without the permission.
  requestNotificationPermission: () => void requestNotifications().catch(() => {}),
  report: (stage, failure) => reportOperationFailure('other', stage, failure),
});
