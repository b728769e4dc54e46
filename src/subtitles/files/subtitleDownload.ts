import type { Clock } from '#/core/clock';
import { isWebPage } from '#/core/requests/webPage';
import type { HttpRequest, OpenHttpResponse } from '#/platform/http';
import { parseSubtitleFile } from '../cues/parseSubtitleFile';
import type { SubtitleCue } from '../cues/subtitleCues';
import { runInSlices, type Work } from '../slicedWork';
import { subtitleTimingSubKey } from '../timing/subtitleTimingMemory';
import type { OnlineSubtitle } from '../trackTypes';
import { readAtMost } from './bytes';
import { decodeSubtitleBytes } from './subtitleCharset';
import { SUBTITLE_ARCHIVE_CAP, unpackSubtitleBytes } from './subtitleUnpack';

export interface SubtitleFile {
  cues: readonly SubtitleCue[];
  /** Hash of the file's text. */
  textKey: string;
}

export interface HttpServices {
  openHttp(request: HttpRequest): Promise<OpenHttpResponse>;
  clock: Clock;
}

interface SubtitleSource extends HttpServices {
  /** Whether a captive portal blocks the network. */
  isNetworkClosed(): Promise<boolean>;
}

const RESPONSE_TIMEOUT_MS = 15_000;
/** Long enough for a slow host, but ends a response that never finishes. */
const READ_TIMEOUT_MS = 120_000;

/** Returns null if the file can't be unpacked. */
export function* readSubtitleFile(bytes: Uint8Array, language: string): Work<SubtitleFile | null> {
  const unpacked = yield* unpackSubtitleBytes(bytes);
  if (!unpacked.ok) return null;
  const { text } = yield* decodeSubtitleBytes(unpacked.bytes, language);
  yield;
  return { cues: yield* parseSubtitleFile(text), textKey: yield* subtitleTimingSubKey(text) };
}

/**
 * "unusable" if the file will never show anything. "refused" if the host doesn't send it, for example after a daily
 * limit. Null if it can't be loaded now.
 */
export type LoadedSubtitle = SubtitleFile | 'unusable' | 'refused' | null;

async function download(entry: OnlineSubtitle, signal: AbortSignal, { openHttp, clock }: HttpServices) {
  const { downloadUrl: url, requestHeaders: headers } = entry;
  const response = await openHttp({ url, headers, signal, timeoutMs: RESPONSE_TIMEOUT_MS });
  const endTimer = clock.after(READ_TIMEOUT_MS, response.close);
  try {
    if (response.status === 404 || response.status === 410) return 'unusable';
    if (response.status >= 400 && response.status < 500) return 'refused';
    if (response.status < 200 || response.status > 299) return null;
    if (Number(response.headers['content-length']) > SUBTITLE_ARCHIVE_CAP) return 'unusable';
    // Reads one byte more than allowed, so that unpacking rejects a file that is too large.
    return await readAtMost(response, SUBTITLE_ARCHIVE_CAP + 1);
  } finally {
    endTimer();
    response.close();
  }
}

/** Never throws, since the film also plays without subtitles. */
export async function loadSubtitleFile(
  entry: OnlineSubtitle,
  signal: AbortSignal,
  source: SubtitleSource,
): Promise<LoadedSubtitle> {
  const bytes = await download(entry, signal, source).catch(() => null);
  if (!(bytes instanceof Uint8Array)) return bytes;
  const slicing = { clock: source.clock, isCancelled: () => signal.aborted };
  const { result } = await runInSlices(readSubtitleFile(bytes, entry.languageCode), slicing);
  if (result?.cues.length) return result;
  // Without cues, the file is unusable for good, unless a captive portal has sent its login page instead.
  const isPage = isWebPage({ headers: {}, text: () => new TextDecoder().decode(bytes.subarray(0, 512)) });
  return isPage && (await source.isNetworkClosed()) ? null : 'unusable';
}
