/** Bytes per call of `fromCharCode`. More arguments may overflow the stack. */
const CHUNK_BYTES = 0x8000;

/** Returns a data URL, for images that need the server's token and can't be loaded by their own URL. */
export function jpegDataUrl(bytes: Uint8Array): string {
  let binary = '';
  for (let at = 0; at < bytes.length; at += CHUNK_BYTES) {
    binary += String.fromCharCode(...bytes.subarray(at, at + CHUNK_BYTES));
  }
  return `data:image/jpeg;base64,${btoa(binary)}`;
}
