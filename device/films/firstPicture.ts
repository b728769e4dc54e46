import type { Readable } from 'node:stream';

const START_CODE = Buffer.from([0, 0, 1]);
const UNIT = { slice: 1, idrSlice: 5 };
/** Headers before the first picture are far smaller. */
const MAX_HEADER_BYTES = 256 * 1024;

/**
 * Whether an H.264 stream begins with a predicted picture, which depends on earlier ones. Undefined until that picture
 * arrives.
 */
function beginsPredicted(bytes: Buffer): boolean | undefined {
  for (let at = bytes.indexOf(START_CODE); at !== -1; at = bytes.indexOf(START_CODE, at + 3)) {
    const [header, first] = bytes.subarray(at + 3, at + 5);
    if (header === undefined || first === undefined) break;
    const unit = header & 0x1f;
    if (unit === UNIT.idrSlice) return false;
    // A 1 bit for the picture's first macroblock, then the slice type: "1" and "00110" are the codes of a P slice.
    if (unit === UNIT.slice) return first >> 6 === 0b11 || first >> 2 === 0b100110;
  }
  return bytes.length > MAX_HEADER_BYTES ? false : undefined;
}

/**
 * Detects intra refresh, where the picture is renewed strip by strip, without complete key frames. Browsers silently
 * discard such a stream, while ffmpeg decodes it after the last strip.
 */
export function onFirstPicture(source: Readable | undefined, onSeen: (isWhole: boolean) => void): void {
  let bytes: Buffer | null = Buffer.alloc(0);
  source?.on('data', (chunk: Buffer) => {
    if (!bytes) return;
    bytes = Buffer.concat([bytes, chunk]);
    const isPredicted = beginsPredicted(bytes);
    if (isPredicted === undefined) return;
    bytes = null;
    onSeen(!isPredicted);
  });
}
