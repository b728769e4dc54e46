import type { Readable } from 'node:stream';

const START_CODE = Buffer.from([0, 0, 1]);
const UNIT = { slice: 1, freshStartSlice: 5 };
/** The headers before a picture are far shorter. */
const MOST_BYTES = 256 * 1024;

/** Whether the first picture of an H.264 stream builds on earlier ones; undefined while it has not come yet. */
function beginsPredicted(bytes: Buffer): boolean | undefined {
  for (let at = bytes.indexOf(START_CODE); at !== -1; at = bytes.indexOf(START_CODE, at + 3)) {
    const [header, first] = bytes.subarray(at + 3, at + 5);
    if (header === undefined || first === undefined) break;
    const unit = header & 0x1f;
    if (unit === UNIT.freshStartSlice) return false;
    // A one for "at the picture's first block", then the type: "1" and "00110" are the two codes of a P slice.
    if (unit === UNIT.slice) return first >> 6 === 0b11 || first >> 2 === 0b100110;
  }
  return bytes.length > MOST_BYTES ? false : undefined;
}

/**
 * With intra refresh no key frame is a whole picture: each begins to renew it strip by strip. The browser throws such
 * a stream away without a word, while ffmpeg decodes it once the last strip has come.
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
