import type { FailedSources } from '#/ui/navigation/failedSources';

/** Identifies a torrent's file independently of its URL. */
export const sourceKey = (infoHash: string | null | undefined, fileIdx: number | null | undefined): string | null =>
  infoHash ? `${infoHash.toLowerCase()}:${fileIdx ?? ''}` : null;

const withEntry = (list: string[] = [], entry: string | null | undefined) =>
  entry && !list.includes(entry) ? [...list, entry] : [...list];

export function withFailedSource(
  previous: FailedSources | undefined,
  failed: { url?: string | null; infoHash?: string | null; fileIdx?: number | null },
  reason?: string,
  firstType?: string,
): FailedSources {
  return {
    urls: withEntry(previous?.urls, failed.url),
    keys: withEntry(previous?.keys, sourceKey(failed.infoHash, failed.fileIdx)),
    reason: reason || previous?.reason,
    firstType: previous?.firstType ?? firstType,
  };
}

interface SourceDescription {
  urls: (string | undefined)[];
  key: string | null;
  playable: boolean;
}

/** The first playable stream that hasn't failed yet, neither by URL nor by `sourceKey`. */
export function pickNextSource<Stream>(
  streams: readonly Stream[],
  failed: FailedSources,
  describe: (stream: Stream) => SourceDescription,
): Stream | null {
  const isUntried = ({ urls, key, playable }: SourceDescription) =>
    playable && !(key && failed.keys.includes(key)) && !urls.some((url) => url && failed.urls.includes(url));
  return streams.find((stream) => isUntried(describe(stream))) ?? null;
}
