import { expect, test } from 'vitest';
import { openBackendStorage } from '#/core/backendStorage';
import { createMediaServerSecrets } from '#/core/servers/mediaServerSecrets';
import { createAuthService } from '#/core/session/authService';
import { createAuthStore } from '#/core/session/authStore';
import { createTokenStore } from '#/core/session/tokenStore';
import { createStorage } from '#/core/storage';
import { TRACKERS } from '#/library/trackers/trackerRegistry';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import { createFakeBackend, FAKE_BASE_URL } from '../../tests/support/fakeBackend';
import { findStoredKeys } from '../../tests/support/storedKeys';
import { createTestBackendOnline } from '../../tests/support/testBackendOnline';

const BACKEND_PREFIX = 'kept https://friends.example ';

/** Downloads, the torrent engine, the language and caches about titles. */
const SHARED_BY_BACKENDS = [
  'downloads_*',
  'hero_art_v1',
  'kinzo.cardArt.v2',
  'kinzo.downloads.folder',
  'kinzo.downloads.left',
  'kinzo.enrich.v1',
  'kinzo.episodeCache.v1',
  'kinzo.imdbResolve.v1',
  'kinzo.p2p.v1',
  'kinzo.streamingServers.v1',
  'kinzo.titleMeta.v2',
  'kinzo.uiLanguage',
];

/**
 * Data of this device, and data that the same user finds again. A key of other personal data belongs in
 * `userScopedKeys.ts`, so that signing out deletes it.
 */
const KEPT_AT_SIGN_OUT = [
  'addonsDefaultsSeeded_v1_*',
  'board_votes_v2',
  'calendar.agendaCache.*',
  'calendar_view',
  'device.appIcon',
  'device.installTimes',
  'endedKidSessionOf',
  'feedback_acks_v1',
  'feedback_last_status_check_day',
  'feedback_receipts_v1',
  'feedback_reply_pending_v1',
  'feedback_reply_seen_v1',
  'friends_cache_v1_*',
  'kinzo.chosenTracks.v1',
  'kinzo.defaultAddon.v1',
  'kinzo.kidBlocks.v2',
  'kinzo.subtitleLanguages.v1',
  'kinzo.subtitleTimingMemory.v1',
  'kinzo.sync.deviceId',
  'kinzo.theme.v2.*.*',
  'kinzo.update.dismissedVersion',
  'last_known_v1_*',
  'madeAccount',
  'media_server_secret_index_v1',
  'pindle.catchUpOfferDismissed.*',
  'pindle.lastAutoSyncAt.*',
  'profileIdsByAccount',
  'profileStartMode',
  'share_clipboard_home_checked',
  'share_clipboard_offered',
  'simkl.catchUpOfferDismissed.*',
  'simkl.lastAutoSyncAt.*',
  'telemetry_version_record',
  'watchParty.lastSetup',
  'winter_season_cache',
  'winter_toast_shown_v1',
];

/** Only earlier versions wrote these keys. */
const FORMER_KEYS = [
  'addons',
  'history',
  'kinzo.library.lastSyncAt.*',
  'kinzo.sync.lastSyncAt',
  'lastSync_settings',
  'library',
  'series_marks_*',
];

test('after signing out, only the listed keys are left of all that the app stores', async () => {
  const { keys, untraced } = findStoredKeys();
  // Modules that only copy or correct stored entries.
  expect(
    untraced.sort(),
    'the key must be a string in the code, or a constant or function made of such strings',
  ).toEqual(['core/session/prepareBackendStorage.ts', 'core/session/userScopedKeys.ts', 'downloads/downloadStore.ts']);

  const device = createMemoryStore();
  const storage = createStorage(openBackendStorage(device, BACKEND_PREFIX));
  const withTrackers = (key: string) =>
    key.startsWith('*.') ? Object.keys(TRACKERS).map((id) => key.replace('*', id)) : key;
  for (const key of [...keys.flatMap(withTrackers), ...FORMER_KEYS]) storage.setItem(key, 'stored');

  const secureStore = createMemorySecureStore();
  const { http } = createFakeBackend({});
  const tokens = createTokenStore({ storage, secureStore, baseURL: FAKE_BASE_URL, http });
  const { services, onNetworkReturn } = createTestBackendOnline();
  const { store } = createAuthStore({
    ...services,
    auth: createAuthService({ api: {} as never, tokens, storage, restore: async () => true }),
    storage,
    startForegroundRefresh: () => () => {},
    onNetworkReturn,
    wipeMediaServerSecrets: createMediaServerSecrets(secureStore, storage).wipeAll,
  });
  await store.getState().logout();
  const whatToDo = 'add a new key to `userScopedKeys.ts` if signing out must delete it, else to `KEPT_AT_SIGN_OUT`';
  expect(device.keys().sort(), whatToDo).toEqual(
    [...SHARED_BY_BACKENDS, ...KEPT_AT_SIGN_OUT.map((key) => BACKEND_PREFIX + key)].sort(),
  );
});
