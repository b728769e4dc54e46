import { type FeedMessage, type FilmContents, type FilmText, hasSeparateText } from '../../../../device/films/wire';
import { CueList, parseAssCue } from '../cues';
import type { MediaController } from '../mediaController';
import type { OpenFilm } from './film';

type LineReader = ReturnType<CueList['reader']>;

/** Cues that began longer than this before a seek position are assumed to have ended. */
const MAX_CUE_MS = 30_000;
/** Some files store a cue this long before the video to which it belongs. */
const HELD_EARLY_S = 3;
/** Seeking ahead by less doesn't restart the reading of an HLS film's subtitles, even before the first has arrived. */
const SHORT_SEEK_S = 10;

/** The cues of a film's text tracks. The companion reads them with the feed, or separately. */
export class FileCues {
  private readonly lists = new Map<number, CueList>();
  private readonly feedReaders = new Map<number, LineReader>();
  /** The track that is read separately, and the part of the film for which it has been read, in seconds. */
  private separate = { stream: -1, from: 0, to: 0, ends: new AbortController() };
  private selected = -1;
  /** Where the feed starts, in seconds. `caughtUp` holds the track and the start for which `catchUp` last ran. */
  private readFrom = 0;
  private caughtUp = '';
  private catchingUp = new AbortController();

  constructor(
    private readonly controller: MediaController,
    private readonly film: OpenFilm,
    private readonly contents: FilmContents,
    private readonly signal: AbortSignal,
  ) {
    for (const { stream, codec } of contents.text) {
      const list = new CueList(/^(ass|ssa)$/.test(codec));
      this.lists.set(stream, list);
      this.feedReaders.set(stream, list.reader());
    }
  }

  /** Undefined for subtitles that are pictures. */
  private get selectedText(): FilmText | undefined {
    const track = this.contents.text[this.selected];
    return track?.isBitmap ? undefined : track;
  }

  /** Shows the track at `index`, or none for -1, while the film is at `at`. */
  select(index: number, at: number): void {
    this.selected = index;
    const track = this.selectedText;
    this.controller.showCues((track && this.lists.get(track.stream)) ?? null);
    this.readSeparately(at);
    this.catchUp();
  }

  feedBegins(at: number): void {
    this.readFrom = at;
    this.catchUp();
  }

  add({ stream, line }: Pick<Extract<FeedMessage, { kind: 'cue' }>, 'stream' | 'line'>): void {
    this.take(line, this.feedReaders.get(stream));
  }

  private take(line: string, read: LineReader | undefined): void {
    read?.(line.trimEnd());
    if (line.startsWith('Dialogue:')) this.controller.cuesChanged();
  }

  /**
   * Reads the selected track if the feed doesn't contain it. In an HLS film that takes minutes, so reading begins at
   * `at`, and again after a seek to a part that hasn't been read.
   */
  async readSeparately(at: number): Promise<void> {
    const { stream } = this.selectedText ?? {};
    if (stream === undefined || !hasSeparateText(this.contents)) return;
    const from = this.contents.container === 'hls' ? at : 0;
    const last = this.separate;
    if (stream === last.stream && from >= last.from && from <= last.to) return;
    last.ends.abort();
    const reading = { stream, from, to: from + SHORT_SEEK_S, ends: new AbortController() };
    this.separate = reading;
    const read = this.lists.get(stream)?.reader();
    let hasCues = false;
    try {
      for await (const line of this.film.text(stream, from, AbortSignal.any([this.signal, reading.ends.signal]))) {
        this.take(line, read);
        const cue = parseAssCue(line.trimEnd(), false);
        hasCues ||= cue !== null;
        reading.to = Math.max(reading.to, cue?.start ?? 0);
      }
      // Without a cue, the host may have failed, so the next seek reads the track again.
      Object.assign(reading, hasCues ? { from: 0, to: Number.POSITIVE_INFINITY } : { stream: -1 });
    } catch {
      // The film plays on without the remaining cues.
    }
  }

  /**
   * Loads the cues that began before the feed's start and are still visible there, since the feed doesn't contain them.
   */
  private async catchUp(): Promise<void> {
    const { selected, readFrom } = this;
    const track = this.selectedText;
    const wanted = `${selected} ${readFrom}`;
    if (!track || readFrom === 0 || wanted === this.caughtUp) return;
    this.caughtUp = wanted;
    // Otherwise, ffmpeg would go on reading for the last position, and hold a connection that the host may count.
    this.catchingUp.abort();
    this.catchingUp = new AbortController();
    const signal = AbortSignal.any([this.signal, this.catchingUp.signal]);
    const at = readFrom * 1000;
    const { starts = [], durations = [] } = (await this.film.cueTimes().catch(() => []))[selected] ?? {};
    const recent = starts.filter((start) => start > at - MAX_CUE_MS && start < at);
    const first = recent.find((start) => start + durations[starts.indexOf(start)]! > at);
    if (first === undefined || signal.aborted) return;
    let missing = recent.filter((start) => start >= first).length;
    const read = this.lists.get(track.stream)?.reader();
    try {
      const from = Math.max(0, first / 1000 - HELD_EARLY_S);
      for await (const line of this.film.text(track.stream, from, signal)) {
        this.take(line, read);
        const cue = parseAssCue(line.trimEnd(), false);
        // Allows for 20 ms, since the times in the lines are less precise than those in the file's index.
        if (cue && cue.start * 1000 > first - 20) missing--;
        if (missing === 0) return;
      }
    } catch {
      // Only these earlier cues are missing then. All later ones arrive with the feed.
    }
  }
}
