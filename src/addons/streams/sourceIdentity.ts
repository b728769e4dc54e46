import { sha256Hex } from '#/core/values/sha256';
import type { AddonStream } from '../addonTypes';
import { extractInfoHash, normalizeInfoHash } from './infoHash';

const HASH_PLACES = [/btih:([a-z\d]{32,40})/i, /\b([\da-f]{40})\b/i, /\b([a-z2-7]{32})\b/i];

/**
 * The first true info hash anywhere in a text, as 40 hexadecimal digits. Party members compare digests of it, so this
 * reads exactly as their apps do, and not as `extractInfoHash`.
 */
export function findInfoHash(text: string | null | undefined): string | null {
  for (const place of text ? HASH_PLACES : []) {
    const hash = normalizeInfoHash(place.exec(text ?? '')?.[1]);
    if (hash) return hash;
  }
  return null;
}

export const streamInfoHash = (stream: AddonStream | null | undefined): string | undefined =>
  extractInfoHash(stream?.infoHash) ?? extractInfoHash(stream?.url) ?? extractInfoHash(stream?.externalUrl);

/** An address is as good as a password, and a download's record stays when its user signs out. */
export const withoutAddress = (sourceId: string): string =>
  /:\/\/|magnet:/i.test(sourceId) ? sha256Hex(sourceId) : sourceId;

/** Stored with a download to find its row again. Two files of one torrent share it, so it is no key for a list. */
export const sourceIdOf = ({ addonId, infoHash, url }: AddonStream, index: number): string =>
  withoutAddress(`${addonId}-${infoHash || url || index}`);

/** What the history keeps to know the release again. */
export const releaseTitleOf = ({ name, title }: AddonStream): string | undefined =>
  [name, title].filter(Boolean).join('\n') || undefined;

/** What tells one file from the others that an add-on lists under one name. The lines below it hold what changes. */
export const fileLineOf = ({ title, description, behaviorHints }: AddonStream): string | undefined =>
  behaviorHints?.filename || (title || description)?.trim().split('\n', 1)[0] || undefined;

/** A release's name without what addresses, file systems and add-ons do to it. */
export const normalizeReleaseName = (text: string | null | undefined): string =>
  (text ?? '')
    .toLowerCase()
    .replace(/(?:%20|[^\p{L}\p{M}\p{N}])+/gu, ' ')
    .trim();

/** Whether a listed stream is the one that plays: by its address, its torrent or its name. */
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
