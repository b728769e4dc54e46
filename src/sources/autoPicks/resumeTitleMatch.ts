import type { AddonStream } from '#/addons/addonTypes';
import { normalizeText, parseSizeMb } from '#/addons/streams/releaseTokens';
import { isNamed, normalizeReleaseName, releaseTitleOf, streamInfoHash } from '#/addons/streams/sourceIdentity';
import { DEFAULT_RANK_CONTEXT } from '../ranking/rankFields';
import { rankStreams } from '../ranking/streamOrdering';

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
 * `hint`, then the best row of the add-on named in `hint`.
 */
export function findSavedRelease(
  rows: readonly AddonStream[],
  hint: string,
  audioLanguage: string,
): AddonStream | undefined {
  const wanted = normalizeReleaseName(hint);
  // A name of symbols only is empty after normalization, and would match every row.
  if (!wanted) return rows.find((row) => releaseTitleOf(row) === hint);
  const namesOf = (row: AddonStream) => [releaseTitleOf(row), row.name, row.title].map(normalizeReleaseName);
  const exact = rows.find((row) => namesOf(row).includes(wanted));
  if (exact) return exact;
  const named = rows.filter((row) => isNamed(row, hint));
  if (named.length > 0) return findSimilarRelease(named, hint);

  const isTelling = wanted.length >= 6 && !isSourceLabelOnlyHint(hint);
  const containing = isTelling && rows.find((row) => namesOf(row).some((name) => name.includes(wanted)));
  if (containing) return containing;

  // Later lines may contain the names of the film and of other add-ons.
  const label = normalizeReleaseName(hint.split('\n', 1)[0]);
  const isRelated = (name: string) => name.length >= 4 && (name.includes(wanted) || label.includes(name));
  const related = rows.filter(({ name, addonName }) => [name, addonName].map(normalizeReleaseName).some(isRelated));
  return rankStreams(related, { ...DEFAULT_RANK_CONTEXT, preferredAudioLanguage: audioLanguage })[0];
}

const MIN_SIMILARITY = 0.6;

/** Episode numbers, such as "S01E05", "1x05" or "- 05v2", and the checksum "[1A2B3C4D]" of anime files. */
const EPISODE_MARKS = /\bs\d+[ .]?e\d+\b|\b\d+x\d+\b|[ ._]-[ ._]\d+(?:v\d)?(?![a-z\d])|\[[\da-f]{8}\]/gi;

const withoutEpisode = (release = '') => release.replace(EPISODE_MARKS, ' ');
const wordsOf = (release: string | undefined) => new Set(normalizeReleaseName(withoutEpisode(release)).split(' '));

/** The number of doublings between two sizes, rounded so that similar ones count as equal. 0 if a size is missing. */
function doublingsBetween(text: string | undefined, other: string): number {
  const [size, otherSize] = [parseSizeMb(text ?? ''), parseSizeMb(other)];
  return size && otherSize ? Math.round(Math.abs(Math.log2(size / otherSize))) : 0;
}

/**
 * Finds the row most similar to `release`, the previous episode's. Names from the same release group and add-on share
 * most words. In short names, different sizes and numbers of seeders outweigh those words, so rows that differ in
 * nothing else come first. Several such rows may be files of very different quality, which only their sizes tell apart.
 * If no row is similar, one of the same name may still have the same quality.
 */
export function findSimilarRelease(rows: readonly AddonStream[], release: string): AddonStream | undefined {
  const nameOf = (text: string | undefined) => normalizeText(withoutEpisode(text));
  const name = nameOf(release);
  const distance = (row: AddonStream) => doublingsBetween(releaseTitleOf(row), release);
  const [same] = rows
    .filter((row) => nameOf(releaseTitleOf(row)) === name)
    .sort((one, other) => distance(one) - distance(other));
  if (same) return same;

  const wanted = wordsOf(release);
  const similarity = (row: AddonStream) => {
    const words = wordsOf(releaseTitleOf(row));
    const shared = [...words].filter((word) => wanted.has(word)).length;
    return shared / (words.size + wanted.size - shared);
  };
  const most = Math.max(...rows.map(similarity));
  return rows.find((row) => (most >= MIN_SIMILARITY ? similarity(row) === most : isNamed(row, release)));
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
