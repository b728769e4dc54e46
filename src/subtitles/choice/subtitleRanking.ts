import { preferring } from '#/core/values/preferring';
import {
  canonicalSubtitleLanguage,
  getLanguageName,
  getLanguageNativeName,
  type LanguageValue,
  normLangCode,
  subtitleLanguageMatches,
} from '../languages/languageLookup';
import type { OnlineSubtitle, PlayerSubtitleTrack, TrackSettings } from '../trackTypes';
import { classifyEmbeddedSubtitleTrack, FULL_DIALOG_WORDS, isHearingImpairedTrack } from './embeddedTrackKind';
import { readSubtitleAutoLoad } from './subtitleStartMode';

export interface SubtitleDecisionInput {
  offByDefault: boolean;
  allowAddon: boolean;
  embedded: readonly PlayerSubtitleTrack[];
  addons: readonly OnlineSubtitle[];
  preferredLanguage: string;
  secondaryLanguage: string;
  preferHearingImpaired: boolean;
  fileDurationSec: number | null;
}

/** `duration` is 0 while unknown. */
export const subtitleDecisionInput = (
  tracks: Pick<SubtitleDecisionInput, 'embedded' | 'addons'>,
  settings: TrackSettings,
  duration: number,
): SubtitleDecisionInput => ({
  ...tracks,
  offByDefault: settings.subtitlesOffByDefault,
  allowAddon: readSubtitleAutoLoad(settings.subtitles),
  preferredLanguage: settings.subtitleLanguage || 'en',
  secondaryLanguage: settings.secondarySubtitleLanguage,
  preferHearingImpaired: settings.preferHearingImpaired,
  fileDurationSec: duration > 0 ? duration : null,
});

type EmbeddedPick = { kind: 'embedded'; track: PlayerSubtitleTrack; tier: number };
type AddonPick = { kind: 'addon'; index: number; entry: OnlineSubtitle; tier: number };

type SubtitleDecision = (EmbeddedPick | AddonPick | { kind: 'none' }) & {
  rule: string;
  /** For the log: what ruled out embedded tracks, such as "stats+words". */
  evidence?: string;
};

export function effectiveSecondarySubtitleLanguage(preferred: LanguageValue, secondary: LanguageValue): string {
  return subtitleLanguageMatches(preferred, secondary) ? '' : (secondary?.trim() ?? '');
}

/** The preferred language, the secondary one, then English. A language's index is its tier. */
function wantedSubtitleLanguages(preferred: LanguageValue, secondary: LanguageValue): string[] {
  const wanted = [preferred ?? '', effectiveSecondarySubtitleLanguage(preferred, secondary), 'en'];
  const codes = wanted.map(normLangCode);
  return wanted.filter((_, index) => codes[index] && codes.indexOf(codes[index]) === index);
}

export const subtitleLanguageOrder = (preferred: LanguageValue, secondary: LanguageValue): string[] =>
  wantedSubtitleLanguages(preferred, secondary).map(normLangCode);

/**
 * Index of the track's language in `order`, or -1 if it isn't there. Without a language tag, the title is searched for
 * a language in `order`. If it names none, a default track ranks last.
 */
function tierOf({ language, title, isDefault }: PlayerSubtitleTrack, order: readonly string[]): number {
  if (!/^(?:und|undefined|unknown)?$/i.test(language.trim())) return order.indexOf(normLangCode(language));
  const isInTitle = (name: string) => name.length >= 3 && title.toLowerCase().includes(name.toLowerCase());
  const named = order.findIndex((code) => [getLanguageName(code), getLanguageNativeName(code)].some(isInTitle));
  return named === -1 && isDefault ? order.length : named;
}

function bestEmbedded(input: SubtitleDecisionInput): EmbeddedPick | undefined {
  const { embedded, fileDurationSec, preferHearingImpaired } = input;
  const order = subtitleLanguageOrder(input.preferredLanguage, input.secondaryLanguage);
  const cost = ({ track, tier }: EmbeddedPick) =>
    tier * 100 +
    (isHearingImpairedTrack(track) ? (preferHearingImpaired ? -25 : 25) : 0) +
    (FULL_DIALOG_WORDS.test(track.title) ? -15 : 0) +
    (track.isDefault ? -5 : 0) +
    (track.isBitmap ? 35 : 0);
  return embedded
    .filter(
      (track) => track.supported && classifyEmbeddedSubtitleTrack(track, embedded, fileDurationSec).kind === 'full',
    )
    .map((track): EmbeddedPick => ({ kind: 'embedded', track, tier: tierOf(track, order) }))
    .filter(({ tier }) => tier !== -1)
    .sort((a, b) => cost(a) - cost(b))[0];
}

/**
 * A related language is only used if no subtitle has the exact one. Files of the film's media server come before those of
 * add-ons, since they are timed for the film, unless the viewer prefers subtitles for the hearing impaired.
 */
function bestAddon({ addons, preferHearingImpaired, ...input }: SubtitleDecisionInput): AddonPick | undefined {
  const full = addons.filter(({ partialKind }) => !partialKind);
  for (const [tier, wanted] of wantedSubtitleLanguages(input.preferredLanguage, input.secondaryLanguage).entries()) {
    const related = full.filter(({ languageCode }) => subtitleLanguageMatches(languageCode, wanted));
    const code = canonicalSubtitleLanguage(wanted);
    const exact = preferring(related, ({ languageCode }) => canonicalSubtitleLanguage(languageCode) === code);
    const isOfServer = ({ sourceAddonId }: OnlineSubtitle) => /^mediaserver:/.test(sourceAddonId);
    const eligible = preferHearingImpaired ? exact : preferring(exact, isOfServer);
    const [entry] = preferring(eligible, (one) => one.hearing_impaired === preferHearingImpaired);
    if (entry) return { kind: 'addon', entry, index: addons.indexOf(entry), tier };
  }
  return undefined;
}

function exclusionEvidence({ embedded, fileDurationSec }: SubtitleDecisionInput): string {
  const found: string[] = embedded
    .filter((track) => track.supported)
    .map((track) => classifyEmbeddedSubtitleTrack(track, embedded, fileDurationSec).evidence);
  return ['stats', 'cues', 'words', 'flags'].filter((word) => found.includes(word)).join('+') || 'unknown';
}

/** The language decides first. In a tie, the embedded track usually wins, since it is in sync with the video. */
export function decideStartSubtitle(input: SubtitleDecisionInput): SubtitleDecision {
  if (input.offByDefault) return { kind: 'none', rule: 'subtitles off by default' };
  const own = bestEmbedded(input);
  const addon = input.allowAddon ? bestAddon(input) : undefined;
  const evidence = exclusionEvidence(input);
  if (!own) {
    if (addon) return { ...addon, rule: 'no usable embedded track', evidence };
    return { kind: 'none', rule: 'nothing usable', evidence };
  }
  if (!addon) return { ...own, rule: 'embedded only', evidence };
  if (addon.tier < own.tier) return { ...addon, rule: 'addon in a better language', evidence };
  const isPlainer = !input.preferHearingImpaired && isHearingImpairedTrack(own.track) && !addon.entry.hearing_impaired;
  if (addon.tier === own.tier && isPlainer) return { ...addon, rule: 'embedded is hearing-impaired only', evidence };
  return { ...own, rule: 'embedded wins', evidence };
}

export const subtitleDecisionBreadcrumb = ({ kind, evidence = 'unknown' }: SubtitleDecision): string =>
  `sub_pick:${evidence}:chosen=${kind === 'embedded' ? 'full' : kind}`;
