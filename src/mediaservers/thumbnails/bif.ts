/** A JPEG image in a BIF file, which is Emby's format for thumbnails. `start` and `end` are byte offsets. */
interface BifFrame {
  timestampMs: number;
  start: number;
  end: number;
}

const MAGIC = [0x89, 0x42, 0x49, 0x46, 0x0d, 0x0a, 0x1a, 0x0a];
const COUNT_AT = 12;
const UNIT_AT = 16;
const INDEX_AT = 64;
const ENTRY_BYTES = 8;

/** Returns the complete images, or null if there are none or the file is invalid. */
export function parseBif(bytes: Uint8Array): BifFrame[] | null {
  if (bytes.length < INDEX_AT || MAGIC.some((byte, at) => bytes[at] !== byte)) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const numberAt = (at: number) => view.getUint32(at, true);
  const count = numberAt(COUNT_AT);
  // An additional entry marks the end of the last image.
  if (INDEX_AT + (count + 1) * ENTRY_BYTES > bytes.length) return null;
  const unitMs = numberAt(UNIT_AT) || 1000;
  const frames = Array.from({ length: count }, (_, index) => {
    const at = INDEX_AT + index * ENTRY_BYTES;
    return { timestampMs: numberAt(at) * unitMs, start: numberAt(at + 4), end: numberAt(at + ENTRY_BYTES + 4) };
  }).filter(({ start, end }) => end > start && end <= bytes.length);
  return frames.length > 0 ? frames : null;
}

export function bifFrameAt(frames: readonly BifFrame[], positionMs: number): BifFrame | undefined {
  const after = frames.findIndex(({ timestampMs }) => timestampMs > positionMs);
  return after === -1 ? frames.at(-1) : frames[Math.max(0, after - 1)];
}
