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
  /** The same for the same text, whoever delivered it. */
  textKey: string;
}

export interface ByteSource {
  openHttp(request: HttpRequest): Promise<OpenHttpResponse>;
  clock: Clock;
}

interface SubtitleSource extends ByteSource {
  /** Whether the network lets nobody through, as one does that wants a login first. */
  isNetworkClosed(): Promise<boolean>;
}

const RESPONSE_TIMEOUT_MS = 15_000;
/** Long enough for a slow host, but an answer that drips for ever is given up. */
const READ_TIMEOUT_MS = 120_000;

/** Null for what does not unpack. */
export function* readSubtitleFile(bytes: Uint8Array, language: string): Work<SubtitleFile | null> {
  const unpacked = yield* unpackSubtitleBytes(bytes);
  if (!unpacked.ok) return null;
  const { text } = yield* decodeSubtitleBytes(unpacked.bytes, language);
  yield;
  return { cues: yield* parseSubtitleFile(text), textKey: yield* subtitleTimingSubKey(text) };
}

/** "unusable" is a file that will never show anything, and null one that could not be had now. */
export type LoadedSubtitle = SubtitleFile | 'unusable' | null;

async function download(entry: OnlineSubtitle, signal: AbortSignal, { openHttp, clock }: ByteSource) {
  const { downloadUrl: url, requestHeaders: headers } = entry;
  const response = await openHttp({ url, headers, signal, timeoutMs: RESPONSE_TIMEOUT_MS });
  const endTimer = clock.after(READ_TIMEOUT_MS, response.close);
  try {
    if (response.status === 404 || response.status === 410) return 'unusable';
    if (response.status < 200 || response.status > 299) return null;
    if (Number(response.headers['content-length']) > SUBTITLE_ARCHIVE_CAP) return 'unusable';
    // The one byte over the cap is what makes unpacking refuse it.
    return await readAtMost(response, SUBTITLE_ARCHIVE_CAP + 1);
  } finally {
    endTimer();
    response.close();
  }
}

/** Never fails: the film plays on without the text. */
export async function loadSubtitleFile(
  entry: OnlineSubtitle,
  signal: AbortSignal,
  source: SubtitleSource,
): Promise<LoadedSubtitle> {
  const bytes = await download(entry, signal, source).catch(() => null);
  if (bytes === null || bytes === 'unusable') return bytes;
  const slicing = { clock: source.clock, isCancelled: () => signal.aborted };
  const { result } = await runInSlices(readSubtitleFile(bytes, entry.languageCode), slicing);
  if (result?.cues.length) return result;
  // The network's login page may have come in the file's place. Any other bytes are the host's own, also where only the
  // outside can't be reached.
  const isPage = isWebPage({ headers: {}, text: () => new TextDecoder().decode(bytes.subarray(0, 512)) });
  return isPage && (await source.isNetworkClosed()) ? null : 'unusable';
}
