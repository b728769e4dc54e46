import { sha256Hex } from '#/core/values/sha256';
import type { AddonStream } from '../addonTypes';
import { extractInfoHash, normalizeInfoHash, percentDecode } from './infoHash';
import { VIDEO_ENDING, withoutCounts, withoutTitleNames } from './releaseTokens';

const HASH_PATTERNS = [/btih:([a-z\d]{32,40})/i, /\b([\da-f]{40})\b/i, /\b([a-z2-7]{32})\b/i];

/**
 * The first valid info hash in a text, as 40 hexadecimal digits. Members of a watch party use it to recognize the same
 * file, so the result must be the same in all versions of the app. `extractInfoHash` may find another one.
 */
export function findInfoHash(text: string | null | undefined): string | null {
  for (const pattern of text ? HASH_PATTERNS : []) {
    const hash = normalizeInfoHash(pattern.exec(text ?? '')?.[1]);
    if (hash) return hash;
  }
  return null;
}

export const streamInfoHash = (stream: AddonStream | null | undefined): string | undefined =>
  extractInfoHash(stream?.infoHash) ?? extractInfoHash(stream?.url) ?? extractInfoHash(stream?.externalUrl);

/** Whether a stream's info hash was only found in its URL. It may then be a token, which differs in each response. */
export const hasHashFromUrl = (stream: AddonStream): boolean =>
  !stream.infoHash && streamInfoHash(stream) !== undefined;

/** Hashes ids that contain a URL, since URLs may contain credentials and download records stay after signing out. */
export const hashIfUrl = (sourceId: string): string =>
  /:\/\/|magnet:/i.test(sourceId) ? sha256Hex(sourceId) : sourceId;

/** Stored with a download to find its stream again. Not unique, since files of one torrent share it. */
export const sourceIdOf = ({ addonId, infoHash, url }: AddonStream, index: number): string =>
  hashIfUrl(`${addonId}-${infoHash || url || index}`);

/** Stored in the history to find the release again. Only its first line is certain to be the name. */
export const releaseTitleOf = ({ name, title, description }: AddonStream): string | undefined =>
  [name, title || description].filter(Boolean).join('\n') || undefined;

/**
 * Removes the names of the series and the episode from a release title, to find a similar release of the next episode.
 * "The French Mistake" doesn't mean that the audio is French.
 */
export const releaseWithoutNames = (releaseTitle: string | undefined, names: (string | null | undefined)[]) =>
  releaseTitle && withoutTitleNames(releaseTitle, { foundFor: names.map((name) => name ?? '') });

/**
 * Whether a release title has the stream's name, whatever its description. A channel's description changes with the
 * programme, and older versions of the app stored none.
 */
export function isNamed({ name, title }: AddonStream, releaseTitle = ''): boolean {
  const ownName = releaseTitleOf({ name, title });
  return ownName !== undefined && `${releaseTitle}\n`.startsWith(`${ownName}\n`);
}

/**
 * Distinguishes files that an add-on lists under the same name: by their file name, or else by the first line of their
 * text. The other lines contain values that change, such as the number of seeders.
 */
export const fileLineOf = ({ title, description, behaviorHints }: AddonStream): string | undefined =>
  behaviorHints?.filename || (title || description)?.trim().split('\n', 1)[0] || undefined;

const VIDEO_FILE = new RegExp(`${VIDEO_ENDING}$`, 'i');

/** The file name at the end of a URL, if it is a video's. */
export function videoFileName(url: string): string | undefined {
  const path = /^[a-z][a-z\d+.-]*:\/\/[^/?#]*(\/[^?#]*)/i.exec(url.trim())?.[1] ?? '';
  const written = path.slice(path.lastIndexOf('/') + 1);
  // A name that can't be decoded is used as written, since it may contain a plain percent sign.
  const name = percentDecode(written) ?? written;
  return name.length <= 255 && VIDEO_FILE.test(name) ? name : undefined;
}

/** Removes numbers of seeders, and differences between a release's names in URLs, file systems and add-ons. */
export const normalizeReleaseName = (text: string | null | undefined): string =>
  withoutCounts(text ?? '')
    .toLowerCase()
    .replace(/(?:%20|[^\p{L}\p{M}\p{N}])+/gu, ' ')
    .trim();

/** Whether a listed stream is the one that is playing, compared by URL, torrent and name. */
export function streamMatchesCurrentSource(
  stream: AddonStream,
  currentUrl: string | null | undefined,
  currentInfoHash?: string | null,
  currentFileIdx?: number | null,
  currentTitle?: string | null,
): boolean {
  const address = currentUrl?.trim();
  if (address && [stream.url?.trim(), stream.externalUrl?.trim()].includes(address)) return true;

  const hash = extractInfoHash(currentInfoHash) ?? extractInfoHash(currentUrl);
  const isSameFile = currentFileIdx == null || stream.fileIdx === undefined || stream.fileIdx === currentFileIdx;
  if (hash && hash === streamInfoHash(stream) && isSameFile) return true;

  const name = normalizeReleaseName(currentTitle);
  return name.length >= 4 && [stream.title, stream.behaviorHints?.filename].map(normalizeReleaseName).includes(name);
}
