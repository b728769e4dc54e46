import { findInfoHash } from '#/addons/streams/sourceIdentity';
import { setBounded } from '#/core/caching';
import { isPositive } from '#/core/values/numbers';
import { asRecord } from '#/core/values/records';
import { sha256Hex } from '#/core/values/sha256';
import type { ParsedStreamInfo } from './ranking/parsedStreamInfo';

/** The host's source, as sent to the party. Members can find the same file with it, but nobody else can identify it. */
export interface PartySource {
  matchToken: string | null;
  /** "4K · Dolby Vision · 58.3 GB". */
  tags: string | null;
  durationSec: number | null;
  matchable: boolean;
}

/** `PartySource` as it is sent. Empty fields are omitted. */
export interface WireSource {
  /** Hash of the file and the room's `matchKey`, by which members find the same file among their own sources. */
  matchToken?: string;
  /** Quality and size of the file, such as "4K · HDR10 · 20.4 GB". At most 80 characters. */
  tags?: string;
  durationSec?: number;
}

type Maybe<Value> = Value | null | undefined;

const MAX_TAGS_LENGTH = 80;
const SAME_RUNTIME_SEC = 2;
const MAX_KNOWN_TOKENS = 4000;

const knownTokens = new Map<string, string>();

/** Hash of the file and the room's key, so that only members can match it to a file. */
export function computeMatchToken(
  matchKey: Maybe<string>,
  hashOrLink: Maybe<string>,
  fileIdx?: Maybe<number>,
): string | null {
  const hash = findInfoHash(hashOrLink);
  if (!matchKey || !hash) return null;
  const input = `${matchKey}|${hash}|${Number.isFinite(fileIdx) ? Math.trunc(fileIdx!) : -1}`;
  if (!knownTokens.has(input)) setBounded(knownTokens, input, sha256Hex(input), MAX_KNOWN_TOKENS);
  return knownTokens.get(input)!;
}

export function runtimeMatch(hostSec: Maybe<number>, ownSec: Maybe<number>): 'same' | 'different' | 'unknown' {
  if (!isPositive(hostSec) || !isPositive(ownSec)) return 'unknown';
  return Math.abs(hostSec - ownSec) <= SAME_RUNTIME_SEC ? 'same' : 'different';
}

export function buildSourceTags(info: Maybe<ParsedStreamInfo>): string {
  if (!info) return '';
  const { resBadge, hasDolbyVision, hasHDR10Plus, hasHDR10, isHDR, fileSize } = info;
  const hdr =
    (hasDolbyVision && 'Dolby Vision') || (hasHDR10Plus && 'HDR10+') || (hasHDR10 && 'HDR10') || (isHDR && 'HDR');
  return [resBadge === '480p' ? 'SD' : resBadge, hdr, fileSize].filter(Boolean).join(' · ').slice(0, MAX_TAGS_LENGTH);
}

export interface HostSourceInfo {
  infoHash?: Maybe<string>;
  fileIdx?: Maybe<number>;
  tags?: Maybe<string>;
  durationSec?: Maybe<number>;
}

export function buildHostPartySource(matchKey: Maybe<string>, info: HostSourceInfo): PartySource {
  const matchToken = computeMatchToken(matchKey, info.infoHash, info.fileIdx);
  return {
    matchToken,
    tags: info.tags?.trim().slice(0, MAX_TAGS_LENGTH) || null,
    durationSec: isPositive(info.durationSec) ? Math.round(info.durationSec) : null,
    matchable: matchToken !== null,
  };
}

export const toWireSource = ({ matchToken, tags, durationSec }: PartySource): WireSource => ({
  ...(matchToken && { matchToken }),
  ...(tags && { tags }),
  ...(isPositive(durationSec) && { durationSec: Math.round(durationSec) }),
});

export function sanitizeWireSource(value: unknown): PartySource {
  const { matchToken: token, tags, durationSec } = asRecord(value);
  const matchToken = (typeof token === 'string' && token) || null;
  return {
    matchToken,
    tags: (typeof tags === 'string' && tags.trim()) || null,
    durationSec: isPositive(durationSec) ? durationSec : null,
    matchable: matchToken !== null,
  };
}
