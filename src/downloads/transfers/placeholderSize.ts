// The companion loads this file too, so it must not import anything.

/** Larger files are no placeholders, even if the source states the size of a whole season. */
const PLACEHOLDER_MAX_BYTES = 200 * 1024 ** 2;
const PLACEHOLDER_SIZE_RATIO = 0.05;

/** Whether the file is only a placeholder: debrid services send a short clip while they are still fetching the film. */
export function isPlaceholderTransfer(declaredBytes: number | undefined, actualBytes: number): boolean {
  if (!declaredBytes || !Number.isFinite(declaredBytes) || declaredBytes < PLACEHOLDER_MAX_BYTES) return false;
  return actualBytes > 0 && actualBytes < Math.min(declaredBytes * PLACEHOLDER_SIZE_RATIO, PLACEHOLDER_MAX_BYTES);
}
