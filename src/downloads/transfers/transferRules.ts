import { sha256Hex } from '#/core/values/sha256';

export const MIN_FREE_BYTES = 1.5 * 1024 ** 3;

/** Includes the profile, since two profiles may download the same title. */
export const transferId = (profileId: string, key: string): string => `${profileId}/${key}`;

/** Reports that are closer together don't change the speed: a busy page receives several delayed ones at once. */
const MIN_SAMPLE_MS = 500;

export interface SpeedSample {
  bytes: number;
  at: number;
  /** Smoothed bytes per second. */
  speed: number;
}

export function nextSpeedSample(last: SpeedSample | undefined, bytes: number, at: number): SpeedSample {
  // Keeps the last speed if the transfer has restarted, and so has fewer bytes than before.
  if (!last || at - last.at < MIN_SAMPLE_MS || bytes < last.bytes) return { bytes, at, speed: last?.speed ?? 0 };
  const measured = ((bytes - last.bytes) / (at - last.at)) * 1000;
  return { bytes, at, speed: last.speed > 0 ? 0.6 * last.speed + 0.4 * measured : measured };
}

export function speedAndEta({ bytes, speed }: SpeedSample, total: number) {
  const speedBps = Math.round(speed);
  return { speedBps, etaSeconds: speedBps > 0 && total > bytes ? Math.round((total - bytes) / speedBps) : undefined };
}

export const downloadsFolder = (documentsFolder: string): string =>
  `${documentsFolder.replace(/\/$/, '')}/kinzo-downloads`;
export const fileUri = (path: string): string => (path.startsWith('file://') ? path : `file://${path}`);
export const pathFromUri = (uri: string): string => uri.replace(/^file:\/\//, '');

const MAX_NAME_LENGTH = 120;
const safeName = (text: string) => text.replace(/[^a-z\d]/gi, '_').slice(0, MAX_NAME_LENGTH);

/** Path of a profile's download. Adds a number if it is taken, since `safeName` may be the same for two ids. */
export function targetFile(
  folder: string,
  { profileId, key, ext }: { profileId: string; key: string; ext?: string },
  taken: readonly string[],
): string {
  const stem = fileUri(`${folder}/${safeName(profileId)}/${safeName(key)}`);
  const ending = ext?.replace(/[^a-z\d]/gi, '').toLowerCase() || 'mp4';
  let file = `${stem}.${ending}`;
  for (let number = 2; taken.includes(file); number++) file = `${stem}-${number}.${ending}`;
  return file;
}

/** File name of a poster's copy. Adds a hash if the id is too long or has characters outside ASCII. */
export function artFileName(imdbId: string, address: string): string {
  const ending = /^[^?#]*\.(png|webp)(?:[?#]|$)/i.exec(address)?.[1]?.toLowerCase() ?? 'jpg';
  const isWhole = imdbId.length <= MAX_NAME_LENGTH && /^[ -~]*$/.test(imdbId);
  return `${safeName(imdbId)}${isWhole ? '' : `-${sha256Hex(imdbId).slice(0, 8)}`}.${ending}`;
}
