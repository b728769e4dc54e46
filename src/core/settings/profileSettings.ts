import { sanitizeMediaServerEntries } from '#/core/servers/mediaServerEntries';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import type { BadgeRuleset } from '#/core/settings/values/badgeRules';
import {
  DEFAULT_HOME_ROW_ORDER,
  normalizeHiddenHomeRows,
  normalizeHomeRowOrder,
} from '#/core/settings/values/homeRowOrder';
import { type MaxFileSizeGb, normalizeMaxFileSizeGb } from '#/core/settings/values/maxFileSize';
import {
  migrateOldPhoneDefaults,
  PHONE_DEFAULT_APPEARANCE,
  PHONE_LEGACY_APPEARANCE,
  type SubtitleAppearance,
  type SubtitleLayouts,
} from '#/core/settings/values/phoneSubtitle';
import {
  resolveSecondarySubtitleLanguage,
  resolveSubtitleAutoSync,
  resolveSubtitlesOffByDefault,
  SUBTITLE_AUTO_SYNC_DEFAULT,
} from '#/core/settings/values/subtitleSettings';
import { resolveShowRatingsOnPosters, SHOW_RATINGS_ON_POSTERS_DEFAULT } from './values/posterRating';
import type { SeasonalSetting } from './values/seasonalSetting';

type StreamSorting = 'quality' | 'addon';
export type VideoPlayerEngine = 'auto' | 'exo' | 'mpv';

/** The choices of one viewing profile. Keys that this version doesn't know are carried along unchanged. */
export interface ProfileSettings {
  autoPlay: boolean;
  autoSwitchSource: boolean;
  autoPlayNext: boolean;
  skipIntro: boolean;
  blurUnwatchedEpisodes: boolean;
  showRatingsOnPosters: boolean;
  errorReportingEnabled: boolean;
  subtitleLanguage: string;
  /** Empty for none. */
  secondarySubtitleLanguage: string;
  subtitlesOffByDefault: boolean;
  subtitleAutoSync: boolean;
  /** Its `autoLoad` says whether an add-on's subtitle may be chosen unasked; absent is on. */
  subtitles?: { autoLoad?: boolean };
  audioLanguage: string;
  preferHearingImpaired: boolean;
  streamSorting: StreamSorting;
  /** Larger sources move down; 0 is off. */
  maxFileSizeGb: MaxFileSizeGb;
  videoPlayerEngine: VideoPlayerEngine;
  dolbyVisionHandling: 'auto' | 'native' | 'strip_hdr10' | 'strip_tonemap' | 'convert_dv81';
  /** Given up: always false. */
  useExternalPlayerForUnsupported: boolean;
  audioPassthrough: boolean;
  nightMode: boolean;
  audioChannels: 'auto' | 'stereo';
  downloadsEnabled: boolean;
  downloadWifiOnly: boolean;
  continueWatchingLayout: 'default' | 'horizontal-poster' | 'horizontal-backdrop';
  showFriendsOnHome: boolean;
  showSimklContinueWatchingOnHome: boolean;
  showPindleContinueWatchingOnHome: boolean;
  homeRowOrder: string[];
  hiddenHomeRows: string[];
  disabledAddonIds: string[];
  badgeRuleset: BadgeRuleset | null;
  subtitleAppearance: SubtitleAppearance;
  subtitleLayout?: SubtitleLayouts;
  mediaServers?: MediaServerEntry[];
  seasonal?: SeasonalSetting;
  /** Absent is on. */
  seasonSnow?: boolean;
  /** Empty or absent follows the device. */
  uiLanguage?: string;
}

export const DEFAULT_SETTINGS: Readonly<ProfileSettings> = {
  autoPlay: false,
  autoSwitchSource: false,
  autoPlayNext: true,
  skipIntro: false,
  blurUnwatchedEpisodes: true,
  showRatingsOnPosters: SHOW_RATINGS_ON_POSTERS_DEFAULT,
  errorReportingEnabled: true,
  subtitleLanguage: 'en',
  secondarySubtitleLanguage: '',
  subtitlesOffByDefault: false,
  subtitleAutoSync: SUBTITLE_AUTO_SYNC_DEFAULT,
  audioLanguage: 'en',
  preferHearingImpaired: false,
  streamSorting: 'quality',
  maxFileSizeGb: 0,
  videoPlayerEngine: 'auto',
  dolbyVisionHandling: 'auto',
  useExternalPlayerForUnsupported: false,
  audioPassthrough: false,
  nightMode: false,
  audioChannels: 'auto',
  downloadsEnabled: true,
  downloadWifiOnly: true,
  continueWatchingLayout: 'horizontal-backdrop',
  showFriendsOnHome: true,
  showSimklContinueWatchingOnHome: true,
  showPindleContinueWatchingOnHome: true,
  homeRowOrder: [...DEFAULT_HOME_ROW_ORDER],
  hiddenHomeRows: [],
  disabledAddonIds: [],
  badgeRuleset: null,
  subtitleAppearance: PHONE_DEFAULT_APPEARANCE,
};

/** Choices about this device's abilities and its user's consent. They neither leave it nor come from elsewhere. */
export const DEVICE_ONLY_SETTINGS = [
  'videoPlayerEngine',
  'useExternalPlayerForUnsupported',
  'audioPassthrough',
  'dolbyVisionHandling',
  'errorReportingEnabled',
  'maxFileSizeGb',
  'seekPreviews',
  'seekPreviewsOnMobileData',
  'nightMode',
  'audioChannels',
] as const;

export type StoredSettings = Readonly<Record<string, unknown>>;

const isStreamSorting = (value: unknown): value is StreamSorting => value === 'quality' || value === 'addon';
const isEngine = (value: unknown): value is VideoPlayerEngine => value === 'auto' || value === 'exo' || value === 'mpv';

/** Any stored or pulled record as a complete one; its argument stays as it is. */
export function mergeWithDefaults(stored: StoredSettings | null | undefined): ProfileSettings {
  if (!stored) return structuredClone(DEFAULT_SETTINGS);
  const { videoPlayerEngine, streamSortMethod, subtitleAppearance, mediaServers, ...rest } = stored;
  return {
    ...structuredClone(DEFAULT_SETTINGS),
    ...rest,
    // A record from before there were styles means the older look by what it does not name.
    subtitleAppearance: migrateOldPhoneDefaults({
      ...PHONE_LEGACY_APPEARANCE,
      ...(subtitleAppearance as SubtitleAppearance | undefined),
    }),
    videoPlayerEngine: isEngine(videoPlayerEngine) ? videoPlayerEngine : DEFAULT_SETTINGS.videoPlayerEngine,
    streamSorting: [stored.streamSorting, streamSortMethod].find(isStreamSorting) ?? DEFAULT_SETTINGS.streamSorting,
    maxFileSizeGb: normalizeMaxFileSizeGb(stored.maxFileSizeGb),
    homeRowOrder: normalizeHomeRowOrder(stored.homeRowOrder),
    hiddenHomeRows: normalizeHiddenHomeRows(stored.hiddenHomeRows),
    showRatingsOnPosters: resolveShowRatingsOnPosters(
      stored.showRatingsOnPosters,
      DEFAULT_SETTINGS.showRatingsOnPosters,
    ),
    secondarySubtitleLanguage: resolveSecondarySubtitleLanguage(
      stored.secondarySubtitleLanguage,
      DEFAULT_SETTINGS.secondarySubtitleLanguage,
    ),
    subtitlesOffByDefault: resolveSubtitlesOffByDefault(
      stored.subtitlesOffByDefault,
      DEFAULT_SETTINGS.subtitlesOffByDefault,
    ),
    subtitleAutoSync: resolveSubtitleAutoSync(stored.subtitleAutoSync, DEFAULT_SETTINGS.subtitleAutoSync),
    ...('mediaServers' in stored && { mediaServers: sanitizeMediaServerEntries(mediaServers) }),
    useExternalPlayerForUnsupported: false,
  };
}
