/** More arguments than this at once overflow the stack. */
const CHUNK_BYTES = 0x8000;

/** A picture that needs the server's token is fetched as bytes, and shown under this address. */
export function jpegAddress(bytes: Uint8Array): string {
  let binary = '';
  for (let at = 0; at < bytes.length; at += CHUNK_BYTES) {
    binary += String.fromCharCode(...bytes.subarray(at, at + CHUNK_BYTES));
  }
  return `data:image/jpeg;base64,${btoa(binary)}`;
}
