import { joinBytes } from '../files/bytes';
import { runInSlices, type Work } from '../slicedWork';
import { childrenOf, type EbmlElement, readHeader } from './ebml';
import { cuesOfPoint, findMkvCues, findMkvTimecodeScale, MKV_ID } from './mkvIndex';

export const MKV_HEAD_BYTES = 65_536;
const MKV_CUES_CAP = 4_194_304;
const MKV_CUE_TIMES_CAP = 20_000;
const POINTS_PER_TURN = 128;

/** In milliseconds, sorted by start. `durations` is null if any is missing. */
export interface CueTimes {
  starts: readonly number[];
  durations: readonly number[] | null;
}

/** The number of cues and their times, keyed by the track's number in the file. */
export interface MkvCueIndex {
  counts: Map<number, number>;
  times: Map<number, CueTimes>;
}

function segmentOf(head: Uint8Array): EbmlElement | null {
  const first = readHeader(head, 0);
  const second = first?.id === MKV_ID.ebml && first.size >= 0 ? readHeader(head, first.data + first.size) : null;
  return second?.id === MKV_ID.segment ? second : null;
}

function* parseMkvCues(bytes: Uint8Array, cues: EbmlElement, scale: number): Work<MkvCueIndex> {
  const counts = new Map<number, number>();
  const lists = new Map<number, { start: number; duration: number }[]>();
  let read = 0;
  for (const point of childrenOf(bytes, cues)) {
    if (++read % POINTS_PER_TURN === 0) yield;
    for (const { track, start, duration } of cuesOfPoint(bytes, point, scale)) {
      if (Number.isNaN(track)) continue;
      counts.set(track, (counts.get(track) ?? 0) + 1);
      const list = lists.get(track) ?? [];
      if (Number.isNaN(start) || list.length >= MKV_CUE_TIMES_CAP) continue;
      list.push({ start, duration });
      lists.set(track, list);
    }
  }
  const times = new Map<number, CueTimes>();
  for (const [track, list] of lists) {
    list.sort((a, b) => a.start - b.start);
    times.set(track, {
      starts: list.map(({ start }) => Math.round(start)),
      durations: list.every(({ duration }) => duration > 0) ? list.map(({ duration }) => Math.round(duration)) : null,
    });
    yield;
  }
  return { counts, times };
}

/** Reads a Matroska file's index with at most two range requests. Null for other files and after any failure. */
export async function probeMkvCues(
  read: (first: number, last: number) => Promise<Uint8Array>,
  fileSize: number | null,
  head: Uint8Array,
): Promise<MkvCueIndex | null> {
  const last = fileSize === null ? Number.MAX_SAFE_INTEGER : fileSize - 1;
  try {
    const segment = segmentOf(head);
    const position = segment && findMkvCues(head, segment);
    if (!segment || position === null || position > last) return null;
    let bytes = await read(position, Math.min(last, position + MKV_HEAD_BYTES - 1));
    const cues = readHeader(bytes, 0);
    if (cues?.id !== MKV_ID.cues || cues.size < 0) return null;
    const length = cues.data + cues.size;
    if (length > MKV_CUES_CAP || position + length - 1 > last) return null;
    if (length > bytes.length) bytes = joinBytes([bytes, await read(position + bytes.length, position + length - 1)]);
    if (length > bytes.length) return null;
    return (await runInSlices(parseMkvCues(bytes, cues, findMkvTimecodeScale(head, segment)))).result;
  } catch {
    // Errors are ignored, since the index only helps to choose and align subtitles.
    return null;
  }
}
