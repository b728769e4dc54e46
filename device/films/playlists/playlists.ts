import { rewriteDash } from './dash';
import { rewriteHls, withBestVariants } from './hls';

/**
 * Identifies one of a film's playlists. `withPlaylistMark` appends it to the path. Only responses to such paths are
 * rewritten as playlists, whatever the host sends.
 */
export interface PlaylistMark {
  /** 0 for the film's main playlist. Its variants count from 1. */
  variant: number;
  /** Seconds. Earlier segments are omitted. */
  start: number;
}

export const MAX_PLAYLIST_BYTES = 16 * 1024 * 1024;
/** Enough to recognize a playlist. */
export const PLAYLIST_HEAD_BYTES = 1024;
const MAX_VARIANTS = 200;
/** Limits for all playlists of a film together, since ffmpeg keeps them in memory. */
const MAX_FILM_CHARS = 96 * 1024 * 1024;
const MAX_FILM_ADDRESSES = 150_000;
/** `withPlaylistMark` rejects longer paths: ffmpeg would truncate them, and so cut off the added "~playlist-...". */
const MAX_MARKED_PATH = 3000;
/** A path that always returns "not found". */
const NOWHERE = '/film/none/none/none/none';

export function withPlaylistMark(path: string, { variant, start }: PlaylistMark): string {
  const end = path.includes('?') ? path.indexOf('?') : path.length;
  if (end > MAX_MARKED_PATH) return NOWHERE;
  return `${path.slice(0, end)}~playlist-${variant}-${Math.floor(start * 1000)}${path.slice(end)}`;
}

export function splitPlaylistMark(pathname: string): { pathname: string; mark?: PlaylistMark } {
  const found = /~playlist-(\d{1,3})-(\d{1,12})$/.exec(pathname);
  if (!found) return { pathname };
  const mark = { variant: Number(found[1]), start: Number(found[2]) / 1000 };
  return { pathname: pathname.slice(0, found.index), mark };
}

export function playlistKind(head: string): 'hls' | 'dash' | null {
  const text = head.trimStart();
  return text.startsWith('#EXTM3U') ? 'hls' : text.startsWith('<') ? 'dash' : null;
}

/** Rewrites the playlists of one film. The size limits apply to all of them together. */
export class Playlists {
  /** Keyed by variant, so that a reloaded live playlist replaces its last version. */
  private readonly read = new Map<number, { chars: number; addresses: number; segmentStarts: number[] }>();
  private readonly variables = new Map<string, string>();
  /** Set once the playlists exceed their common limit. All further ones are refused. */
  isTooLarge = false;
  /** URL of a DASH film's manifest. Most URLs in it are relative to that. */
  manifestAddress: string | undefined;
  /** The last loaded master playlist. Reused when the host refuses the next request, since some send it only once. */
  master: { url: string; text: string } | undefined;
  /** Whether variants of an HLS film have been omitted for ffmpeg. */
  hasOmittedVariants = false;
  /** Whether ffmpeg gets all variants from now on. */
  keepsAllVariants = false;
  /** Format of the film's main playlist, once that is read. */
  kind: 'hls' | 'dash' | null = null;

  /**
   * `pathOf` and `prefixPathOf` return the companion's path for an address in a playlist. `prefixPathOf` also accepts
   * URL templates and base URLs.
   */
  constructor(
    private readonly pathOf: (address: string, playlist: string) => string,
    private readonly prefixPathOf: (address: string, playlist: string) => string,
  ) {}

  /** Returns null if `text` is no playlist or is too large. */
  rewrite(
    text: string,
    address: string,
    mark: PlaylistMark,
    isForProgram = false,
  ): { text: string; type: string } | null {
    this.read.delete(mark.variant);
    const others = [...this.read.values()];
    const charsLeft = others.reduce((left, { chars }) => left - chars, MAX_FILM_CHARS);
    const addressesLeft = others.reduce((left, { addresses }) => left - addresses, MAX_FILM_ADDRESSES);
    const own = { chars: text.length, addresses: 0 };
    const base = new URL(address);
    const kind = playlistKind(text.slice(0, PLAYLIST_HEAD_BYTES));
    let variants = 0;

    const pathOf = (named: string, wanted: 'playlist' | 'media', from = base): string => {
      own.chars += from.href.length + named.length;
      if (++own.addresses > addressesLeft || own.chars > charsLeft) throw new RangeError('Over the budget');
      const url = URL.canParse(named, from.href) ? new URL(named, from) : null;
      if (url?.protocol === 'data:' && wanted === 'media') return url.href;
      // Only a playlist in the downloads folder may refer to local files.
      if (!url || !(/^https?:$/.test(url.protocol) || url.protocol === base.protocol)) return NOWHERE;
      const path = kind === 'dash' ? this.prefixPathOf(url.href, address) : this.pathOf(url.href, address);
      if (wanted === 'media') return path;
      if (kind === 'dash') return withPlaylistMark(path, mark);
      // Rejects variants of variants, since they could be nested endlessly.
      if (mark.variant > 0 || ++variants > MAX_VARIANTS) return NOWHERE;
      return withPlaylistMark(path, { variant: variants, start: mark.start });
    };

    try {
      if (own.chars > charsLeft || Buffer.byteLength(text) >= MAX_PLAYLIST_BYTES)
        throw new RangeError('Over the budget');
      if (!kind || (kind === 'dash' && mark.variant > 0)) return null;
      if (kind === 'dash') {
        this.manifestAddress = address;
        this.prefixPathOf(address, address);
      }
      const isMaster = mark.variant === 0 && text.includes('#EXT-X-STREAM-INF:');
      if (isMaster) this.master = { url: address, text };
      const hls = isMaster && isForProgram && !this.keepsAllVariants ? withBestVariants(text) : text;
      this.hasOmittedVariants ||= hls !== text;
      const written =
        kind === 'hls'
          ? rewriteHls(hls, { start: mark.start, variables: this.variables, base, pathOf, isForProgram })
          : { text: rewriteDash(text, { base, pathOf, isForProgram }), segmentStarts: [] };
      this.read.set(mark.variant, { ...own, segmentStarts: written.segmentStarts });
      if (mark.variant === 0) this.kind = kind;
      return { text: written.text, type: kind === 'hls' ? 'application/vnd.apple.mpegurl' : 'application/dash+xml' };
    } catch (error) {
      this.isTooLarge ||= error instanceof RangeError;
      return null;
    }
  }

  /** Start of the earliest segment, in seconds, that remains when the playlists are shortened to begin at `start`. */
  firstSegmentAt(start: number): number {
    const firsts = [...this.read.values()].flatMap(
      ({ segmentStarts }) => segmentStarts.findLast((time) => time <= start) ?? [],
    );
    return firsts.length > 0 ? Math.min(...firsts) : 0;
  }
}
