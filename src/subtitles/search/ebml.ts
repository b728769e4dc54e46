export interface EbmlElement {
  /** Includes the leading bits that give its length, as in the standard's list of ids. */
  id: number;
  /** Offsets of the element and of its payload. */
  start: number;
  data: number;
  /** Length of the payload, which may exceed the buffer. -1 if unknown. */
  size: number;
}

class MalformedEbml extends Error {
  override name = 'MalformedEbml';
}

/** NaN if the number exceeds the buffer. */
function readUint(bytes: Uint8Array, from: number, length: number): number {
  if (from + length > bytes.length) return Number.NaN;
  let value = 0;
  for (let at = from; at < from + length; at += 1) value = value * 256 + bytes[at]!;
  return value;
}

const uintOf = (bytes: Uint8Array, { data, size }: EbmlElement): number =>
  size > 8 ? Number.NaN : readUint(bytes, data, size);

/** The leading zero bits of an id or size give its length in bytes. */
const lengthAt = (bytes: Uint8Array, at: number) => Math.clz32(bytes[at] ?? 0) - 23;

export function readHeader(bytes: Uint8Array, start: number): EbmlElement | null {
  const idLength = lengthAt(bytes, start);
  const sizeAt = start + idLength;
  const sizeLength = lengthAt(bytes, sizeAt);
  const data = sizeAt + sizeLength;
  if (idLength > 4 || sizeLength > 8 || data > bytes.length) return null;
  const valueBits = 0xff >> sizeLength;
  let size = bytes[sizeAt]! & valueBits;
  let isUnknown = size === valueBits;
  for (let at = sizeAt + 1; at < data; at += 1) {
    size = size * 256 + bytes[at]!;
    isUnknown &&= bytes[at] === 0xff;
  }
  return { id: readUint(bytes, start, idLength), start, data, size: isUnknown ? -1 : size };
}

/**
 * Yields the children inside the buffer. Throws if one is unreadable, has no known size or exceeds its parent.
 * Otherwise, each cue point of a malformed index could include all that follow, and reading them would take hours.
 */
export function* childrenOf(bytes: Uint8Array, parent: EbmlElement): Generator<EbmlElement> {
  const end = parent.size < 0 ? Number.POSITIVE_INFINITY : parent.data + parent.size;
  for (let at = parent.data; at < Math.min(end, bytes.length); ) {
    const child = readHeader(bytes, at);
    if (!child || child.size < 0 || child.data + child.size > end) throw new MalformedEbml();
    yield child;
    at = child.data + child.size;
  }
}

/** The number in the last child with this id, or NaN without one. */
export function childUint(bytes: Uint8Array, parent: EbmlElement, id: number): number {
  let value = Number.NaN;
  for (const child of childrenOf(bytes, parent)) if (child.id === id) value = uintOf(bytes, child);
  return value;
}
