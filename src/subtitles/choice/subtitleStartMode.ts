import { asRecord } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { subtitleLanguageIso1 } from '../languages/languageLookup';
import type { TrackSettings } from '../trackTypes';

/** Which subtitles show when a video starts. Stored as two flags. */
type SubtitleStartMode = 'off' | 'builtin' | 'best';

type StartSettings = Pick<TrackSettings, 'subtitlesOffByDefault' | 'subtitles'>;

export const SECONDARY_SUBTITLE_NONE_ID = 'none';

export const subtitleStartOptions = (): { id: SubtitleStartMode; label: string }[] => [
  { id: 'off', label: t('Off') },
  { id: 'builtin', label: t('Built-in only') },
  { id: 'best', label: t('Best match') },
];

export const readSubtitleAutoLoad = (subtitles: unknown): boolean => asRecord(subtitles).autoLoad !== false;

export function subtitleStartModeFromFlags(flags: {
  subtitlesOffByDefault: boolean;
  autoLoad: boolean;
}): SubtitleStartMode {
  if (flags.subtitlesOffByDefault) return 'off';
  return flags.autoLoad ? 'best' : 'builtin';
}

export function subtitleStartPatch(mode: SubtitleStartMode, { subtitles }: StartSettings): Required<StartSettings> {
  const autoLoad = mode === 'off' ? readSubtitleAutoLoad(subtitles) : mode === 'best';
  return { subtitlesOffByDefault: mode === 'off', subtitles: { ...asRecord(subtitles), autoLoad } };
}

export function secondarySubtitlePickerId(language: string): string {
  const value = language.trim();
  return value ? (subtitleLanguageIso1(value) ?? value.toLowerCase()) : SECONDARY_SUBTITLE_NONE_ID;
}
