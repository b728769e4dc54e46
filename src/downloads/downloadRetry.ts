import type { AddonStream } from '#/addons/addonTypes';
import { fileLineOf, hasHashFromUrl, streamInfoHash } from '#/addons/streams/sourceIdentity';
import { normalizeStreamHeaders } from '#/playback/session/streamHeaders';
import { RETRY_NO_SPACE, RETRY_SOURCE_GONE, RETRY_START_FAILED } from './downloadErrors';
import { type DownloadRecord, type DownloadStartResult, episodeIdOf } from './downloadTypes';

interface RetrySource {
  url: string;
  headers: Record<string, string>;
}

const retryStreamId = (record: DownloadRecord): string => episodeIdOf(record) ?? record.imdbId;

/**
 * Finds the record's source in `streams`, by its torrent or else by its name. If several match, prefers the one with
 * the same file.
 */
export function findRetrySource(record: DownloadRecord, streams: readonly AddonStream[]): RetrySource | undefined {
  const { infoHash, fileIdx, streamName, fileLine } = record;
  const isSameTorrent = (stream: AddonStream) =>
    streamInfoHash(stream)?.toLowerCase() === infoHash?.toLowerCase() &&
    (fileIdx == null || stream.fileIdx === fileIdx);
  const hasName = (stream: AddonStream) => Boolean(streamName) && (stream.name || stream.title) === streamName;
  const hasFile = (stream: AddonStream) => Boolean(fileLine) && fileLineOf(stream) === fileLine;
  // Skips sources without a URL, since another add-on may list the same torrent with one.
  const playable = streams.filter(({ url }) => /^https?:\/\//i.test(url ?? ''));
  const alike = playable.filter(infoHash ? isSameTorrent : hasName);
  const found =
    alike.find(hasFile) ??
    alike[0] ??
    playable.find((stream) => hasHashFromUrl(stream) && hasName(stream) && hasFile(stream));
  return found?.url ? { url: found.url, headers: normalizeStreamHeaders(found.behaviorHints) } : undefined;
}

export interface RetryOperations {
  queryStreams(type: string, id: string): Promise<AddonStream[]>;
  start(record: DownloadRecord, source: RetrySource): Promise<DownloadStartResult>;
  markFailed(key: string, reason: string): void;
}

/** URLs expire and are not stored, so a retry queries the add-ons again. On failure, `error` of the record says why. */
export async function runRetry(record: DownloadRecord, operations: RetryOperations): Promise<DownloadStartResult> {
  const streams = await operations.queryStreams(record.type, retryStreamId(record)).catch(() => []);
  const source = findRetrySource(record, streams);
  if (!source) {
    operations.markFailed(record.key, RETRY_SOURCE_GONE);
    return 'unavailable';
  }
  const result = await operations.start(record, source).catch(() => 'unavailable' as const);
  if (result === 'no-space') operations.markFailed(record.key, RETRY_NO_SPACE);
  if (result === 'unavailable') operations.markFailed(record.key, RETRY_START_FAILED);
  return result;
}
