import { Inflate } from 'fflate';
import type { Work } from '../slicedWork';
import { joinBytes } from './bytes';

/** Maximum size in bytes, both packed and unpacked. */
export const SUBTITLE_ARCHIVE_CAP = 5_242_880;

type UnpackReason = 'too-large' | 'corrupt' | 'unsupported' | 'no-subtitle-entry';

type SubtitleUnpackResult =
  { ok: true; kind: 'gzip' | 'zip' | 'plain'; bytes: Uint8Array } | { ok: false; reason: UnpackReason };

class UnpackError extends Error {
  override name = 'UnpackError';
  constructor(readonly reason: UnpackReason) {
    super(`unpack: ${reason}`);
  }
}

/** Input bytes per step. Data expands about a thousandfold at most, so a step exceeds the cap by at most a megabyte. */
const INFLATE_STEP = 1024;
/**
 * Unpacking stops after this many input bytes without output: the data has ended, or is damaged. The longest
 * uncompressed block needs half as many.
 */
const MAX_SILENT_BYTES = 131_072;

function* inflateRaw(input: Uint8Array): Work<Uint8Array> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  let silence = 0;
  const inflate = new Inflate((piece) => {
    size += piece.length;
    if (size > SUBTITLE_ARCHIVE_CAP) throw new UnpackError('too-large');
    if (piece.length > 0) silence = 0;
    pieces.push(piece);
  });
  for (let at = 0; at < input.length && silence < MAX_SILENT_BYTES; at += INFLATE_STEP) {
    silence += INFLATE_STEP;
    inflate.push(input.subarray(at, at + INFLATE_STEP));
    yield;
  }
  inflate.push(new Uint8Array(0), true);
  return joinBytes(pieces);
}

/** Reading past the end throws, which marks the archive as corrupt. */
function littleEndian(bytes: Uint8Array) {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  return { u16: (at: number) => view.getUint16(at, true), u32: (at: number) => view.getUint32(at, true) };
}

function demand(holds: boolean, reason: UnpackReason = 'corrupt'): void {
  if (!holds) throw new UnpackError(reason);
}

const GZIP_FLAGS = { headerCheck: 2, extra: 4, name: 8, comment: 16 };

/** Reads only the first member and ignores its checksum and size, since a damaged subtitle is still worth showing. */
function* gunzip(bytes: Uint8Array): Work<Uint8Array> {
  demand(bytes.length >= 18 && bytes[2] === 8);
  const flags = bytes[3]!;
  const afterText = (from: number) => bytes.indexOf(0, from) + 1 || bytes.length;
  let at = 10;
  if (flags & GZIP_FLAGS.extra) at += 2 + littleEndian(bytes).u16(at);
  if (flags & GZIP_FLAGS.name) at = afterText(at);
  if (flags & GZIP_FLAGS.comment) at = afterText(at);
  if (flags & GZIP_FLAGS.headerCheck) at += 2;
  demand(at < bytes.length);
  return yield* inflateRaw(bytes.subarray(at));
}

const ZIP = { local: 0x04034b50, entry: 0x02014b50, end: 0x06054b50 };
const MAX_ZIP_COMMENT_BYTES = 65_535;

/** The offset of the first subtitle file's entry in the directory. */
function firstSubtitleEntry(bytes: Uint8Array): number {
  const { u16, u32 } = littleEndian(bytes);
  let end = bytes.length - 22;
  const earliest = Math.max(0, end - MAX_ZIP_COMMENT_BYTES);
  while (end >= earliest && u32(end) !== ZIP.end) end -= 1;
  demand(end >= earliest);
  let at = u32(end + 16);
  for (let left = u16(end + 10); left > 0; left -= 1) {
    demand(at + 46 <= bytes.length && u32(at) === ZIP.entry);
    const nameEnd = at + 46 + u16(at + 28);
    const name = String.fromCharCode(...bytes.subarray(at + 46, nameEnd));
    // Skips files whose names start with "._", which a Mac adds to archives.
    if (/\.(?:srt|ass|ssa|vtt)$/i.test(name) && !/(?:^|\/)\._/.test(name)) return at;
    at = nameEnd + u16(at + 30) + u16(at + 32);
  }
  throw new UnpackError('no-subtitle-entry');
}

function* unzipFirstSubtitle(bytes: Uint8Array): Work<Uint8Array> {
  const { u16, u32 } = littleEndian(bytes);
  const entry = firstSubtitleEntry(bytes);
  demand(u32(entry + 24) <= SUBTITLE_ARCHIVE_CAP, 'too-large');
  const local = u32(entry + 42);
  demand(u32(local) === ZIP.local);
  const from = local + 30 + u16(local + 26) + u16(local + 28);
  const to = from + u32(entry + 20);
  demand(to <= bytes.length);
  const method = u16(entry + 10);
  if (method === 0) return bytes.slice(from, to);
  demand(method === 8, 'unsupported');
  demand(to > from);
  const text = yield* inflateRaw(bytes.subarray(from, to));
  demand(text.length === u32(entry + 24));
  return text;
}

/** Extracts the subtitle from a gzip, zip or plain file, detected by its first bytes. Never throws. */
export function* unpackSubtitleBytes(bytes: Uint8Array): Work<SubtitleUnpackResult> {
  const startsWith = (...mark: number[]) => mark.every((byte, at) => bytes[at] === byte);
  try {
    demand(bytes.length <= SUBTITLE_ARCHIVE_CAP, 'too-large');
    if (startsWith(0x1f, 0x8b)) return { ok: true, kind: 'gzip', bytes: yield* gunzip(bytes) };
    if (startsWith(0x50, 0x4b, 3, 4)) return { ok: true, kind: 'zip', bytes: yield* unzipFirstSubtitle(bytes) };
    return { ok: true, kind: 'plain', bytes };
  } catch (error) {
    return { ok: false, reason: error instanceof UnpackError ? error.reason : 'corrupt' };
  }
}
