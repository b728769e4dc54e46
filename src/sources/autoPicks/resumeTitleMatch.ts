import type { AddonStream } from '#/addons/addonTypes';
import { normalizeText, withoutTitleNames } from '#/addons/streams/releaseTokens';
import { isNamed, normalizeReleaseName, releaseTitleOf, streamInfoHash } from '#/addons/streams/sourceIdentity';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import { audioLanguagesIn, isMultiLanguage } from '../ranking/audioLanguageFit';
import { DEFAULT_RANK_CONTEXT, seederScale } from '../ranking/rankFields';
import { audioFitOf, isForeign, isOverSizeLimit, rankFieldsForStream, rankStreams } from '../ranking/streamOrdering';

type SimilarReleaseSettings = Pick<ProfileSettings, 'audioLanguage' | 'maxFileSizeGb'>;

// Finds a release again by its name in the history, since add-ons change URLs but keep names.

const RELEASE_MARKS = [
  /\b(?:4k|2160p|1080[pi]|720p|576p|480p|[xh]26[45]|hevc|av1|hdr(?:10)?|dovi|dvhe|dvh1|dv|dolby|atmos)\b/i,
  /\b(?:web[-. ]?dl|webrip|blu[-. ]?ray|remux|uhd|proper|repack)\b/i,
  /\bs\d{1,2}e\d{1,2}\b/i,
  /\d\s*[gmt]b\b/i,
];

/** Whether `hint` is only an add-on's name, which many rows contain: one to three words without release tags. */
function isSourceLabelOnlyHint(hint: string): boolean {
  if (RELEASE_MARKS.some((mark) => mark.test(hint))) return false;
  const words = hint.replace(/\[[^\]]*\]/g, ' ').match(/[a-z\d]+/gi) ?? [];
  return words.length >= 1 && words.length <= 3;
}

/**
 * Prefers the row with the release title `hint`, then the most similar one of the same name, then one whose name contains
 * `hint`, then the most similar one of the add-on named in `hint`.
 */
export function findSavedRelease(
  rows: readonly AddonStream[],
  hint: string,
  settings: SimilarReleaseSettings,
): AddonStream | undefined {
  const wanted = normalizeReleaseName(hint);
  // A name of symbols only is empty after normalization, and would match every row.
  if (!wanted) return rows.find((row) => releaseTitleOf(row) === hint);
  const namesOf = (row: AddonStream) => [releaseTitleOf(row), row.name, row.title].map(normalizeReleaseName);
  const exact = rows.find((row) => namesOf(row).includes(wanted));
  if (exact) return exact;
  const named = rows.filter((row) => isNamed(row, hint));
  if (named.length > 0) return findSimilarRelease(named, hint, settings);

  const isTelling = wanted.length >= 6 && !isSourceLabelOnlyHint(hint);
  const containing = isTelling && rows.find((row) => namesOf(row).some((name) => name.includes(wanted)));
  if (containing) return containing;

  // `label` has as many lines as the row's name. Later lines of the hint may name the film and other add-ons.
  const related = rows.filter(({ name = '', addonName }) => {
    const label = normalizeReleaseName(hint.split('\n', name.split('\n').length).join('\n'));
    const isRelated = (own: string) => own.length >= 4 && (own.includes(wanted) || label.includes(own));
    return [name, addonName].map(normalizeReleaseName).some(isRelated);
  });
  const ranked = rankStreams(related, { ...DEFAULT_RANK_CONTEXT, preferredAudioLanguage: settings.audioLanguage });
  return findSimilarRelease(ranked, hint, settings);
}

/** Episode numbers, such as "S01E05", "1x05" or "- 05v2", and the checksum "[1A2B3C4D]" of anime files. */
const EPISODE_MARKS = /\bs\d+[ .]?e\d+\b|\b\d+x\d+\b|[ ._]-[ ._]\d+(?:v\d)?(?![a-z\d])|\[[\da-f]{8}\]/gi;

/** Without episode numbers, sizes and numbers of seeders, which differ between episodes of one release. */
const withoutEpisode = (release = '') => normalizeReleaseName(normalizeText(release.replace(EPISODE_MARKS, ' ')));

/** The rows with the highest score, where true is higher than false. */
function highestBy(rows: readonly AddonStream[], scoreOf: (row: AddonStream) => boolean | number) {
  const scores = rows.map((row) => Number(scoreOf(row)));
  const highest = Math.max(...scores);
  return rows.filter((_, index) => scores[index] === highest);
}

/**
 * Finds the row most like `release`, which is the previous episode's, or is no longer listed. Each preference, most
 * important first, leaves only the rows that fit it best. If several remain, the first is chosen. A property that `release`
 * doesn't state, such as the resolution, is ignored.
 */
export function findSimilarRelease(
  rows: readonly AddonStream[],
  release: string,
  { audioLanguage, maxFileSizeGb }: SimilarReleaseSettings,
): AddonStream | undefined {
  const text = withoutTitleNames(release, rows.find((row) => row.foundFor) ?? {});
  const [name = '', ...lines] = text.split('\n');
  const played: AddonStream = { name, description: lines.join('\n') };
  const { resolution, cached, sizeMb } = rankFieldsForStream(played);
  // After a foreign release, its languages replace the preferred one. Any of them may have been heard.
  const wasForeign = isForeign(played, audioLanguage);
  const languages = wasForeign ? audioLanguagesIn(text) : [audioLanguage];
  const heard = wasForeign && isMultiLanguage(text) ? undefined : languages[0];
  const statesLanguage = !!heard && audioFitOf(played, heard) === 'preferred';
  // The row's size divided by that of `release`. Both come from the texts: `release` has no other size, and it may be that
  // of a whole season.
  const relativeSize = (row: AddonStream) => {
    const ownMb = rankFieldsForStream(row).sizeMb;
    return ownMb && sizeMb ? ownMb / sizeMb : undefined;
  };
  // How often the smaller of the two sizes has to be doubled to reach the larger one. Infinite if one is unknown.
  const sizeDoublings = (row: AddonStream) => Math.abs(Math.log2(relativeSize(row) ?? Number.POSITIVE_INFINITY));

  const wanted = withoutEpisode(text);
  const words = [...new Set(wanted.split(' '))];
  const sharedWords = (row: AddonStream) => {
    const own = withoutEpisode(withoutTitleNames(releaseTitleOf(row), row));
    // The same name comes before longer ones, which may contain all of its words too.
    if (own === wanted) return Number.POSITIVE_INFINITY;
    const ownWords = new Set(own.split(' '));
    return words.filter((word) => ownWords.has(word)).length;
  };

  const preferences: ((row: AddonStream) => boolean | number)[] = [
    (row) => !rankFieldsForStream(row).isJunk,
    (row) => 'mediaServer' in row || !isOverSizeLimit(row, maxFileSizeGb),
    (row) => languages.some((language) => !isForeign(row, language)),
    (row) => !statesLanguage || audioFitOf(row, heard) === 'preferred',
    (row) => rankFieldsForStream(row).resolution === resolution || resolution === 'unknown',
    (row) => (relativeSize(row) ?? 1) <= 3,
    (row) => rankFieldsForStream(row).cached || !cached,
    (row) => (relativeSize(row) ?? 1) >= 1 / 3,
    // A release group and an add-on always use the same words.
    sharedWords,
    (row) => rankFieldsForStream(row).cached,
    // Among files of roughly the same size, seeders count most: some torrents have hardly any.
    (row) => sizeDoublings(row) < 0.5,
    (row) => seederScale(rankFieldsForStream(row).seeders),
    // Lists often begin with the largest file. Without this, files would grow with each episode.
    (row) => -sizeDoublings(row),
  ];
  return preferences.reduce(highestBy, rows)[0];
}

/**
 * Returns the row that is certainly the saved one, if any. The app then doesn't wait for the other add-ons. Some change
 * their descriptions daily, so a name that only one row has is enough, except for torrents.
 */
export function exactTitleEarlyExit(rows: readonly AddonStream[], hint: string): AddonStream | undefined {
  const wanted = normalizeReleaseName(hint);
  if (!wanted || isSourceLabelOnlyHint(hint)) return undefined;
  const exact = rows.filter((row) => [releaseTitleOf(row), row.title].map(normalizeReleaseName).includes(wanted));
  const named = rows.filter(
    (row) => isNamed(row, hint) && !isSourceLabelOnlyHint(row.name ?? '') && !streamInfoHash(row),
  );
  const matches = exact.length > 0 ? exact : named;
  return matches.every(({ url }) => url && url === matches[0]?.url) ? matches[0] : undefined;
}
