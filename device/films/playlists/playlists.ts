import { rewriteDash } from './dash';
import { rewriteHls } from './hls';

/**
 * Which of a film's playlists is asked for. It stands at the end of the path, so that the path alone decides whether
 * an answer is rewritten, and nothing that the host says or sends.
 */
export interface PlaylistMark {
  /** 0 for the film's own playlist; those that it names count from 1. */
  variant: number;
  /** Seconds; earlier segments are left out. */
  start: number;
}

export const MAX_PLAYLIST_BYTES = 8 * 1024 * 1024;
/** So many bytes tell whether an answer is a playlist. */
export const PLAYLIST_HEAD_BYTES = 1024;
const MAX_VARIANTS = 200;
/** Of all playlists of a film together. ffmpeg holds them all in memory. */
const MAX_FILM_LETTERS = 48 * 1024 * 1024;
const MAX_FILM_ADDRESSES = 150_000;
/** ffmpeg cuts longer addresses short, and the mark would go with the end. */
const MAX_MARKED_PATH = 3000;
/** Answered with "not found". */
const NOWHERE = '/film/none/none/none/none';

export function withMark(path: string, { variant, start }: PlaylistMark): string {
  const end = path.includes('?') ? path.indexOf('?') : path.length;
  if (end > MAX_MARKED_PATH) return NOWHERE;
  return `${path.slice(0, end)}~playlist-${variant}-${Math.floor(start * 1000)}${path.slice(end)}`;
}

export function splitMark(pathname: string): { pathname: string; mark?: PlaylistMark } {
  const found = /~playlist-(\d{1,3})-(\d{1,12})$/.exec(pathname);
  if (!found) return { pathname };
  const mark = { variant: Number(found[1]), start: Number(found[2]) / 1000 };
  return { pathname: pathname.slice(0, found.index), mark };
}

export function playlistKind(head: string): 'hls' | 'dash' | null {
  const text = head.trimStart();
  return text.startsWith('#EXTM3U') ? 'hls' : text.startsWith('<') ? 'dash' : null;
}

/** Rewrites the playlists of one film, within one budget for all of them. */
export class Playlists {
  /** By variant: a live playlist that is read again takes the place of its last version. */
  private readonly read = new Map<number, { letters: number; addresses: number; segmentStarts: number[] }>();
  private readonly variables = new Map<string, string>();
  /** Once over its budget, a film gets no further playlist. */
  isTooLarge = false;
  /** Where a DASH film's manifest came from. Most addresses in it stay relative to that. */
  manifestAddress: string | undefined;
  /** What the film's own playlist has turned out to be. */
  kind: 'hls' | 'dash' | null = null;

  /** Both answer the companion's path for an address that a playlist names. The second one's may be a template or a base. */
  constructor(
    private readonly pathOf: (address: string, playlist: string) => string,
    private readonly pathBeside: (address: string, playlist: string) => string,
  ) {}

  /** Null for what is no playlist, or one too large. */
  rewrite(
    text: string,
    address: string,
    mark: PlaylistMark,
    isForProgram = false,
  ): { text: string; type: string } | null {
    this.read.delete(mark.variant);
    const others = [...this.read.values()];
    const lettersLeft = others.reduce((left, { letters }) => left - letters, MAX_FILM_LETTERS);
    const addressesLeft = others.reduce((left, { addresses }) => left - addresses, MAX_FILM_ADDRESSES);
    const own = { letters: text.length, addresses: 0, segmentStarts: [] as number[] };
    const base = new URL(address);
    const kind = playlistKind(text.slice(0, PLAYLIST_HEAD_BYTES));
    let variants = 0;
    let isText = false;

    const pathOf = (named: string, wanted: 'playlist' | 'media', from = base): string => {
      own.letters += from.href.length + named.length;
      if (++own.addresses > addressesLeft || own.letters > lettersLeft) throw new RangeError('Over the budget');
      const url = URL.canParse(named, from.href) ? new URL(named, from) : null;
      if (url?.protocol === 'data:' && wanted === 'media') return url.href;
      // Only a playlist among the downloads names files.
      if (!url || !(/^https?:$/.test(url.protocol) || url.protocol === base.protocol)) return NOWHERE;
      isText ||= /\.(web)?vtt$/i.test(url.pathname);
      const path = kind === 'dash' ? this.pathBeside(url.href, address) : this.pathOf(url.href, address);
      if (wanted === 'media') return path;
      if (kind === 'dash') return withMark(path, mark);
      // Variants of variants could go on without end.
      if (mark.variant > 0 || ++variants > MAX_VARIANTS) return NOWHERE;
      return withMark(path, { variant: variants, start: mark.start });
    };

    try {
      if (own.letters > lettersLeft || Buffer.byteLength(text) >= MAX_PLAYLIST_BYTES)
        throw new RangeError('Over the budget');
      if (!kind || (kind === 'dash' && mark.variant > 0)) return null;
      if (kind === 'dash') {
        this.manifestAddress = address;
        this.pathBeside(address, address);
      }
      const written =
        kind === 'hls'
          ? rewriteHls(text, { start: mark.start, variables: this.variables, base, pathOf })
          : { text: rewriteDash(text, { base, pathOf, isForProgram }), segmentStarts: [] };
      this.read.set(mark.variant, { ...own, segmentStarts: isText ? [] : written.segmentStarts });
      if (mark.variant === 0) this.kind = kind;
      return { text: written.text, type: kind === 'hls' ? 'application/vnd.apple.mpegurl' : 'application/dash+xml' };
    } catch (error) {
      this.isTooLarge ||= error instanceof RangeError;
      return null;
    }
  }

  /** Where the earliest segment begins that is left when the playlists are asked for from `start` on, in seconds. */
  firstSegmentAt(start: number): number {
    const firsts = [...this.read.values()].flatMap(
      ({ segmentStarts }) => segmentStarts.findLast((time) => time <= start) ?? [],
    );
    return firsts.length > 0 ? Math.min(...firsts) : 0;
  }
}
