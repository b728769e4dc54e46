import type { OpenHttpResponse } from '#/platform/http';

export function joinBytes(pieces: readonly Uint8Array[]): Uint8Array {
  const joined = new Uint8Array(pieces.reduce((size, piece) => size + piece.length, 0));
  let at = 0;
  for (const piece of pieces) {
    joined.set(piece, at);
    at += piece.length;
  }
  return joined;
}

/** Reads the first bytes of a response, whatever length it declares. The caller closes the response. */
export async function readAtMost(response: OpenHttpResponse, count: number): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  let missing = count;
  for await (const chunk of response.chunks) {
    pieces.push(chunk.subarray(0, missing));
    missing -= chunk.length;
    if (missing <= 0) break;
  }
  return joinBytes(pieces);
}
