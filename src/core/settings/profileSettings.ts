import { sanitizeMediaServerEntries } from '#/core/servers/mediaServerEntries';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { isRecord, textOrUndefined, textsIn } from '#/core/values/records';
import type { BadgeRuleset } from './values/badgeRules';
import { DEFAULT_HOME_ROW_ORDER, normalizeHiddenHomeRows, normalizeHomeRowOrder } from './values/homeRowOrder';
import { MAX_FILE_SIZE_OPTIONS_GB } from './values/maxFileSize';
import {
  migrateOldPhoneDefaults,
  PHONE_DEFAULT_APPEARANCE,
  PHONE_LEGACY_APPEARANCE,
  type SubtitleAppearance,
  type SubtitleLayouts,
} from './values/phoneSubtitle';
import { cleanSeasonal } from './values/seasonalSetting';

/** Returns the valid value, or undefined. */
type Read<Value> = (value: unknown) => Value | undefined;

interface Setting<Value> {
  /** The default. */
  initial: Value;
  read: Read<Value>;
  /** For device abilities and user consent: the value is neither sent nor received. */
  staysHere?: boolean;
}

const readFlag: Read<boolean> = (value) => (typeof value === 'boolean' ? value : undefined);
const readCode: Read<string> = (value) => textOrUndefined(value)?.trim();
const readList =
  <Entry>(read: (list: unknown) => Entry[]): Read<Entry[]> =>
  (value) =>
    Array.isArray(value) ? read(value) : undefined;

const flag = (initial: boolean): Setting<boolean> => ({ initial, read: readFlag });
const code = (initial: string): Setting<string> => ({ initial, read: readCode });
/** The first option is the default. */
const choice = <const Options extends readonly [unknown, ...unknown[]]>(
  options: Options,
): Setting<Options[number]> => ({
  initial: options[0],
  read: (value) => options.find((option) => option === value),
});
/** Keeps values that only newer versions offer. This version then uses the default. */
const openChoice = <const Options extends readonly [string, ...string[]]>(
  options: Options,
): Setting<Options[number]> => ({ initial: options[0], read: textOrUndefined });
const onlyHere = <Value>(setting: Setting<Value>): Setting<Value> => ({ ...setting, staysHere: true });
/** Undefined until the user chooses. */
const optional = <Value>(read: Read<Value>) => ({ read });

export const STREAM_SORTINGS = ['quality', 'addon'] as const;
export type StreamSorting = (typeof STREAM_SORTINGS)[number];

const SETTINGS = {
  autoPlay: flag(false),
  autoSwitchSource: flag(false),
  autoPlayNext: flag(true),
  skipIntro: flag(false),
  blurUnwatchedEpisodes: flag(true),
  showRatingsOnPosters: flag(true),
  errorReportingEnabled: onlyHere(flag(true)),
  subtitleLanguage: code('en'),
  /** Empty for none. */
  secondarySubtitleLanguage: code(''),
  subtitlesOffByDefault: flag(false),
  subtitleAutoSync: flag(true),
  audioLanguage: code('en'),
  preferHearingImpaired: flag(false),
  streamSorting: choice(STREAM_SORTINGS),
  /** Moves larger sources down the list. 0 is off. */
  maxFileSizeGb: onlyHere(choice(MAX_FILE_SIZE_OPTIONS_GB)),
  videoPlayerEngine: onlyHere(choice(['auto', 'exo', 'mpv'])),
  dolbyVisionHandling: onlyHere(openChoice(['auto', 'native', 'strip_hdr10', 'strip_tonemap', 'convert_dv81'])),
  /** No longer supported: always false. */
  useExternalPlayerForUnsupported: onlyHere({ initial: false, read: () => false }),
  audioPassthrough: onlyHere(flag(false)),
  nightMode: onlyHere(flag(false)),
  audioChannels: onlyHere(openChoice(['auto', 'stereo'])),
  downloadsEnabled: flag(true),
  downloadWifiOnly: flag(true),
  continueWatchingLayout: openChoice(['horizontal-backdrop', 'horizontal-poster', 'default']),
  showFriendsOnHome: flag(true),
  showSimklContinueWatchingOnHome: flag(true),
  showPindleContinueWatchingOnHome: flag(true),
  homeRowOrder: { initial: [...DEFAULT_HOME_ROW_ORDER], read: readList((ids) => normalizeHomeRowOrder(ids)) },
  hiddenHomeRows: { initial: [], read: readList((ids) => normalizeHiddenHomeRows(ids)) },
  disabledAddonIds: { initial: [], read: readList(textsIn) },
  /** The rules are validated where they are used. */
  badgeRuleset: {
    initial: null,
    read: (value: unknown) => (isRecord(value) || value === null ? (value as BadgeRuleset | null) : undefined),
  },
  /** Earlier versions stored fewer fields. Missing ones get the defaults of those versions. */
  subtitleAppearance: {
    initial: PHONE_DEFAULT_APPEARANCE,
    read: (value: unknown): SubtitleAppearance | undefined =>
      isRecord(value) ? migrateOldPhoneDefaults({ ...PHONE_LEGACY_APPEARANCE, ...value }) : undefined,
  },

  /** `autoLoad` allows choosing an add-on's subtitle automatically. Undefined means on. */
  subtitles: optional((value) => (isRecord(value) ? (value as { autoLoad?: boolean }) : undefined)),
  subtitleLayout: optional((value) => (isRecord(value) ? (value as SubtitleLayouts) : undefined)),
  mediaServers: optional<MediaServerEntry[]>(readList(sanitizeMediaServerEntries)),
  seasonal: optional((value) => cleanSeasonal(value) ?? undefined),
  /** Undefined means on. */
  seasonSnow: optional(readFlag),
  /** Empty or undefined follows the device. */
  uiLanguage: optional(readCode),
};

type Settings = typeof SETTINGS;
type ValueOf<One> = One extends { read(value: unknown): infer Value } ? Exclude<Value, undefined> : never;
type WithInitial = {
  [Name in keyof Settings]: Settings[Name] extends { initial: unknown } ? Name : never;
}[keyof Settings];

type InitialSettings = { [Name in WithInitial]: ValueOf<Settings[Name]> };
type OptionalSettings = { [Name in Exclude<keyof Settings, WithInitial>]?: ValueOf<Settings[Name]> };

/** Settings of a viewing profile. Keys that this version doesn't know are kept unchanged. */
export interface ProfileSettings extends InitialSettings, OptionalSettings {}

export type VideoPlayerEngine = ProfileSettings['videoPlayerEngine'];

/** As stored or sent, not yet validated. */
export type StoredSettings = Readonly<Record<string, unknown>>;

const entries = Object.entries<Partial<Setting<unknown>> & Pick<Setting<unknown>, 'read'>>(SETTINGS);

export const DEFAULT_SETTINGS = Object.fromEntries(
  entries.flatMap(([name, { initial }]) => (initial === undefined ? [] : [[name, initial]])),
) as Readonly<InitialSettings>;

/** Settings that aren't synced. The first two are from earlier versions. */
const DEVICE_ONLY = new Set([
  'seekPreviews',
  'seekPreviewsOnMobileData',
  ...entries.flatMap(([name, { staysHere }]) => (staysHere ? name : [])),
]);

export const isSynced = (name: string): boolean => !DEVICE_ONLY.has(name);

/** Invalid values are ignored. */
export function mergeSettings(settings: ProfileSettings, given: StoredSettings): ProfileSettings {
  const { streamSortMethod: formerName, ...values } = given;
  const isSorted = SETTINGS.streamSorting.read(values.streamSorting) !== undefined;
  const named: StoredSettings = isSorted ? values : { ...values, streamSorting: formerName };
  const read = entries.flatMap(([name, { read: readValue }]) => {
    const value = readValue(named[name]);
    return value === undefined ? [] : [[name, value]];
  });
  const unknown = Object.entries(values).filter(([name]) => !Object.hasOwn(SETTINGS, name));
  return { ...settings, ...Object.fromEntries([...unknown, ...read]) };
}

/** Names of the settings whose values differ from `before`. */
export function changedNames(settings: StoredSettings, before: StoredSettings): string[] {
  return Object.keys(settings).filter((name) => JSON.stringify(settings[name]) !== JSON.stringify(before[name]));
}

/** Completes stored settings with the defaults. */
export function settingsFrom(stored: StoredSettings | null | undefined): ProfileSettings {
  const initial = structuredClone(DEFAULT_SETTINGS);
  if (!stored) return initial;
  return mergeSettings({ ...initial, homeRowOrder: [], subtitleAppearance: { ...PHONE_LEGACY_APPEARANCE } }, stored);
}
