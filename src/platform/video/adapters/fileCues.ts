import { type FeedMessage, type FilmContents, hasSeparateText } from '../../../../device/films/wire';
import { CueList, parseAssCue } from '../cues';
import type { MediaController } from '../mediaController';
import type { OpenFilm } from './film';

type LineReader = ReturnType<CueList['reader']>;

/** Cues that began longer than this before a seek position are assumed to have ended. */
const MAX_CUE_MS = 30_000;
/** Some files store a cue this long before the video to which it belongs. */
const HELD_EARLY_S = 3;

/** The cues of a film's text tracks. The companion reads them with the feed, or separately. */
export class FileCues {
  private readonly lists = new Map<number, CueList>();
  private readonly feedReaders = new Map<number, LineReader>();
  private readonly readApart = new Set<number>();
  private selected = -1;
  /** Where the feed starts, in seconds. `caughtUp` holds the track and the start for which `catchUp` last ran. */
  private readFrom = 0;
  private caughtUp = '';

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

  /** Shows the track at `index`, or none for -1, while the film is at `at`. */
  select(index: number, at: number): void {
    this.selected = index;
    const track = this.contents.text[index];
    const isText = track !== undefined && !track.isBitmap;
    this.controller.showCues(isText ? (this.lists.get(track.stream) ?? null) : null);
    // Reading the subtitles of an HLS film can take a while, so it starts at the current position.
    if (isText && hasSeparateText(this.contents))
      this.readWhole(track.stream, this.contents.container === 'hls' ? at : 0);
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

  private async readWhole(stream: number, from: number): Promise<void> {
    if (this.readApart.has(stream)) return;
    this.readApart.add(stream);
    const read = this.lists.get(stream)?.reader();
    try {
      for await (const line of this.film.text(stream, from, this.signal)) this.take(line, read);
    } catch {
      // The film plays on without the remaining cues.
    }
  }

  /**
   * Loads the cues that began before the feed's start and are still visible there, since the feed doesn't contain them.
   */
  private async catchUp(): Promise<void> {
    const { selected, readFrom } = this;
    const track = this.contents.text[selected];
    const wanted = `${selected} ${readFrom}`;
    if (!track || track.isBitmap || readFrom === 0 || wanted === this.caughtUp) return;
    this.caughtUp = wanted;
    const at = readFrom * 1000;
    const { starts = [], durations = [] } = (await this.film.cueTimes().catch(() => []))[selected] ?? {};
    const recent = starts.filter((start) => start > at - MAX_CUE_MS && start < at);
    const first = recent.find((start) => start + durations[starts.indexOf(start)]! > at);
    if (first === undefined || wanted !== this.caughtUp || this.signal.aborted) return;
    let missing = recent.filter((start) => start >= first).length;
    const read = this.lists.get(track.stream)?.reader();
    try {
      const from = Math.max(0, first / 1000 - HELD_EARLY_S);
      for await (const line of this.film.text(track.stream, from, this.signal)) {
        this.take(line, read);
        const cue = parseAssCue(line.trimEnd(), false);
        // Allows for 20 ms, since the times in the lines are less precise than those in the file's index.
        if (cue && cue.start * 1000 > first - 20) missing--;
        if (missing === 0 || wanted !== this.caughtUp) return;
      }
    } catch {
      // Only these earlier cues are missing then. All later ones arrive with the feed.
    }
  }
}
