import { extractInfoHash } from '#/addons/streams/infoHash';
import { clamp, parseNumber } from '#/core/values/numbers';
import { type AnimeRef, parseAnimeRef } from '../episodes/animeRefs';
import { wireTitle } from '../items/wireTitle';
import type { HistoryItem, HistoryUpdateSource } from './historyItem';
import { historyDurationSeconds, historyProgressSeconds } from './historyProgressRules';
import { isWatchedRow, watchedSecondsOf } from './watchedRule';

/** Longer posters are embedded images, with which the request would exceed the backend's limit of 64 KB. */
const MAX_POSTER_LENGTH = 50_000;

const posterOnWire = ({ poster }: HistoryItem) => (poster && poster.length <= MAX_POSTER_LENGTH ? poster : null);

const lengthOnWire = (row: HistoryItem) => Math.max(1, historyDurationSeconds(row));

function identityOnWire({ imdbId, type, season, episode, title }: HistoryItem, profileId: string) {
  return {
    imdbId,
    mediaType: type,
    profileId,
    ...(season != null && { season }),
    ...(episode != null && { episode }),
    title: wireTitle(title) ?? null,
  };
}

const animeRefOnWire = ({ season, episode, animeRef }: HistoryItem): AnimeRef | undefined =>
  season != null && episode != null ? parseAnimeRef(animeRef) : undefined;

/** The request body of a save, without the source that was played. */
export function historyWriteBody(row: HistoryItem, profileId: string, updateSource: HistoryUpdateSource | null) {
  const { nextEp, nextSeas, isSeriesFinale } = row;
  const animeRef = animeRefOnWire(row);
  return {
    ...identityOnWire(row, profileId),
    poster: posterOnWire(row),
    episodeTitle: row.episodeTitle ?? null,
    currentTime: Math.round(parseNumber(row.currentTime) ?? historyProgressSeconds(row)),
    progressSeconds: isWatchedRow(row) ? watchedSecondsOf(row) : historyProgressSeconds(row),
    durationSeconds: lengthOnWire(row),
    subtitleId: row.subtitleId ?? null,
    subtitleOffset: row.subtitleOffset ?? null,
    audioTrackId: row.audioTrackId ?? null,
    clientUpdatedAt: row.watchedAt ?? null,
    updateSource,
    ...(nextEp !== undefined && { nextEp, nextSeas }),
    isSeriesFinale: isSeriesFinale ?? (nextEp === null && nextSeas === null),
    ...(animeRef && { animeRef }),
    ...(row.isMark && { isMark: true }),
  };
}

export function nowPlayingBody(row: HistoryItem, profileId: string, positionSeconds: number, rewatch = false) {
  const durationSeconds = lengthOnWire(row);
  return {
    ...identityOnWire(row, profileId),
    progressSeconds: clamp(Math.round(positionSeconds), 0, durationSeconds),
    durationSeconds,
    animeRef: animeRefOnWire(row) ?? null,
    ...(rewatch && { rewatch }),
  };
}

/** Whether the row says which episode is next, or that there is none. */
function hasKnownNextMetadata(row: HistoryItem | null | undefined): boolean {
  return !!row && (row.isSeriesFinale === true || typeof row.nextEp === 'number' || typeof row.nextSeas === 'number');
}

/** Takes the next episode from `other`, another version of the row, if `row` lacks it. */
export function withNextMetadataOf(row: HistoryItem, other: HistoryItem | undefined): HistoryItem {
  if (!other || hasKnownNextMetadata(row) || !hasKnownNextMetadata(other)) return row;
  const { nextEp, nextSeas, isSeriesFinale } = other;
  return { ...row, nextEp, nextSeas, isSeriesFinale };
}

const LOCAL_FIELDS = [
  'poster',
  'torrentInfoHash',
  'torrentFileIdx',
  'torrentTitle',
  'torrentQuality',
  'torrentProvider',
] as const;

const infoHashOf = (row: HistoryItem) => extractInfoHash(row.torrentInfoHash) ?? extractInfoHash(row.streamUrl);

/**
 * Adds the source and a missing poster from `other`, the local version of the row, since the backend gets no sources and
 * no large posters. `streamUrl` is not copied to a row with another torrent.
 */
export function mergeHistoryItemWithLocalPlaybackCache(row: HistoryItem, other: HistoryItem | undefined): HistoryItem {
  if (!other) return row;
  const kept: Partial<HistoryItem> = {};
  for (const key of LOCAL_FIELDS) {
    if (row[key] == null && other[key] != null) Object.assign(kept, { [key]: other[key] });
  }
  if (row.streamUrl == null && other.streamUrl) {
    const [own, others] = [infoHashOf(row), infoHashOf(other)];
    if (!own || !others || own === others) kept.streamUrl = other.streamUrl;
  }
  const merged = withNextMetadataOf(row, other);
  return Object.keys(kept).length > 0 ? { ...merged, ...kept } : merged;
}
