import { detectStreamType } from '#/addons/streams/streamType';
import { setBounded } from '#/core/caching';
import { hostClass } from '#/core/servers/hostClass';
import { isSecretUrl } from '#/core/servers/secretBases';
import { readAtMost } from '../files/bytes';
import type { HttpServices } from '../files/subtitleDownload';
import { MKV_HEAD_BYTES, type MkvCueIndex, probeMkvCues } from './mkvCues';
import { HASH_BLOCK_BYTES, openSubtitlesHash } from './subtitleRequest';

interface RangeRead {
  bytes: Uint8Array;
  /** Size of the whole file. Null if the response headers don't state it. */
  total: number | null;
  /** Whether the response came from the home network, but not from one of the user's own servers. */
  isPrivate: boolean;
}

/** Details of a stream, read from parts of the file. Each is read only once, and stays null after a failure. */
interface StreamInfo {
  /**
   * Subtitle add-ons get the size and the hash. Both are null if the file `isPrivate`, since an add-on could otherwise
   * examine the home network by offering its files as streams.
   */
  size: Promise<number | null>;
  hash(knownSize?: number | null): Promise<string | null>;
  mkvCues(): Promise<MkvCueIndex | null>;
}

export type StreamProbe = (url: string, headers: Record<string, string>) => StreamInfo;

const RANGE_TIMEOUT_MS = 8000;
const REMEMBERED_STREAMS = 16;

/** The first probe of a URL immediately requests the beginning of the file. */
export function createStreamProbe({ openHttp, clock }: HttpServices): StreamProbe {
  const probed = new Map<string, StreamInfo>();

  function probe(url: string, headers: Record<string, string>): StreamInfo {
    async function rangeRead(first: number, last: number): Promise<RangeRead> {
      const timeout = new AbortController();
      const endTimer = clock.after(RANGE_TIMEOUT_MS, () => timeout.abort());
      const range = { Range: `bytes=${first}-${last}` };
      try {
        const response = await openHttp({ url, headers: { ...headers, ...range }, signal: timeout.signal });
        try {
          // A host that ignores ranges would send the whole film.
          if (response.status !== 206) throw new Error(`range ${response.status}`);
          const total = /\/(\d+)\s*$/.exec(response.headers['content-range'] ?? '')?.[1];
          // Any host name can lead to an address in the home network, and so can a redirect.
          const isPrivate = !isSecretUrl(url) && hostClass(response.ip) !== 'public';
          const bytes = await readAtMost(response, last - first + 1);
          return { bytes, total: total ? Number(total) : null, isPrivate };
        } finally {
          response.close();
        }
      } finally {
        endTimer();
      }
    }

    // A playlist has neither a hash nor an index, and some hosts send it only once: the player needs it.
    const isReadable = /^https?:\/\//i.test(url) && detectStreamType(url) === 'progressive';
    const tryRead = async (first: number, last: number) =>
      isReadable ? rangeRead(first, last).catch(() => null) : null;
    const head = tryRead(0, MKV_HEAD_BYTES - 1);

    async function readHash(knownSize: number): Promise<string | null> {
      const readTail = (size: number) => (size >= HASH_BLOCK_BYTES ? tryRead(size - HASH_BLOCK_BYTES, size - 1) : null);
      const earlyTail = readTail(knownSize);
      const first = await head;
      if (!first || first.isPrivate || first.bytes.length < HASH_BLOCK_BYTES) return null;
      const size = first.total ?? knownSize;
      const tail = await (size === knownSize ? earlyTail : readTail(size));
      if (!tail || tail.isPrivate || tail.bytes.length < HASH_BLOCK_BYTES) return null;
      return openSubtitlesHash(first.bytes, tail.bytes, size);
    }

    async function readCues(): Promise<MkvCueIndex | null> {
      const first = await head;
      return first && probeMkvCues(async (from, to) => (await rangeRead(from, to)).bytes, first.total, first.bytes);
    }

    let hash: Promise<string | null> | undefined;
    let cues: Promise<MkvCueIndex | null> | undefined;
    return {
      size: head.then((first) => (first?.isPrivate ? null : (first?.total ?? null))),
      hash: (knownSize) => (hash ??= readHash(knownSize ?? 0)),
      mkvCues: () => (cues ??= readCues()),
    };
  }

  return (url, headers) => {
    const info = probed.get(url) ?? probe(url, headers);
    setBounded(probed, url, info, REMEMBERED_STREAMS);
    return info;
  };
}
