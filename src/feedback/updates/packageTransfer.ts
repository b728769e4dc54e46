/*
 * Makes a single attempt to fetch a package into a file and classifies the failures of such
 * attempts. The size of the file on disk is the only memory between attempts: it decides whether a
 * range is requested and where the bytes are appended. Network failures are turned into fixed
 * English messages, which `isTransientDownloadError` must recognise for the caller to try again.
 */
import type { Clock } from '#/core/clock';
import type { NativeModules } from '#/platform/device/nativeModules';
import { HttpFailure, type openHttp } from '#/platform/http';

export const MAX_DOWNLOAD_RESUMES = 3;
/** Longest wait for the response and for each chunk. */
const SILENCE_MS = 30_000;

export interface UpdateDownloadProgress {
  bytesWritten: number;
  /** 0 if unknown. */
  totalBytesExpectedToWrite: number;
  percent: number;
}

export const resumeDelayMs = (resume: number) => (resume <= 1 ? 1000 : resume === 2 ? 3000 : 6000);

/**
 * Has to match each text in `NETWORK_MESSAGES` as well as "Unexpected end of stream" below.
 * Rewording or translating one of them would stop those failures from being resumed.
 */
const TRANSIENT =
  /connection (?:reset|abort|closed|refused|was reset)|broken pipe|timed? ?out|unexpected end of stream|stream was reset|unable to resolve host|failed to connect|network is unreachable|socket|eof/i;

export const isTransientDownloadError = (message: string) => TRANSIENT.test(message);

const NETWORK_MESSAGES: Record<string, string> = {
  dns: 'Unable to resolve host',
  refused: 'Connection refused',
  reset: 'Connection reset',
  timeout: 'Connection timed out',
};

interface TransferServices {
  open: typeof openHttp;
  files: NonNullable<NativeModules['KinzoDocuments']>;
  clock: Clock;
}

/** Makes one download attempt, which resumes a partial file. Accepts only status 200, or 206 when resuming. */
export async function transferPackage(
  { open, files, clock }: TransferServices,
  url: string,
  path: string,
  onProgress?: (progress: UpdateDownloadProgress) => void,
): Promise<void> {
  let written = await files.size(path);
  const silence = new AbortController();
  // Restarted after each chunk, so a slow download may take any length of time as long as data
  // keeps coming. The time spent writing to disk doesn't count.
  const watch = () => clock.after(SILENCE_MS, () => silence.abort());
  let stopWatching = watch();
  let close = () => {};
  try {
    const response = await open({
      url,
      headers: written > 0 ? { Range: `bytes=${written}-` } : {},
      signal: silence.signal,
    });
    close = response.close;
    // The server must continue exactly where the file ends: with 2 bytes on disk, "bytes 2-3/4" is
    // accepted. A plain 200 starts over with an empty file, and any other answer fails.
    const resumes =
      written > 0 && response.status === 206 && response.headers['content-range']?.startsWith(`bytes ${written}-`);
    if (!resumes) {
      if (response.status !== 200) throw new Error(`Download failed: HTTP ${response.status}`);
      await files.delete(path);
      written = 0;
    }
    // When resuming, this header covers only the remaining part: 2 bytes on disk and a length of 2
    // give a total of 4. A missing header gives NaN and so a total of 0.
    const length = Number(response.headers['content-length']);
    const total = length > 0 ? written + length : 0;
    for await (const chunk of response.chunks) {
      stopWatching();
      await files.append(path, chunk);
      stopWatching = watch();
      written += chunk.length;
      onProgress?.({
        bytesWritten: written,
        totalBytesExpectedToWrite: total,
        percent: total && Math.round((written / total) * 100),
      });
    }
    if (written === 0 || written < total) throw new Error('Unexpected end of stream');
  } catch (error) {
    // An abort by the silence timer is described as a timeout, whatever reason the failure
    // carries. Errors without an entry in the table are thrown unchanged.
    const message = error instanceof HttpFailure && NETWORK_MESSAGES[silence.signal.aborted ? 'timeout' : error.reason];
    throw message ? new Error(message) : error;
  } finally {
    stopWatching();
    close();
  }
}
