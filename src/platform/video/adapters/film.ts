import { streamJsonLines, streamTextLines } from '#/platform/transfers/streamChunks';
import type {
  ContentsRequest,
  CueTimes,
  FeedMessage,
  FeedRequest,
  FilmContents,
  FilmOpened,
  FilmRequest,
  FilmTraffic,
  ProbeFailure,
} from '../../../../device/films/wire';
import { fetchCompanion } from '../../launch';
import { readFeed } from './feedFrames';

/** The companion's ffmpeg could not read a film. `message` is ffmpeg's own. */
export class UnreadableFilmError extends Error {
  override name = 'UnreadableFilmError';
  constructor(
    message: string,
    readonly reason: ProbeFailure = 'unreadable',
  ) {
    super(message);
  }
}

/**
 * A film that the companion has opened. `close`, or closing the page, ends everything that the companion does for it.
 */
export interface OpenFilm extends FilmOpened {
  /** The last received download statistics. `fetchTraffic` requests new ones. */
  traffic: FilmTraffic;
  fetchTraffic(): Promise<FilmTraffic>;
  /** Whether the host sends the same data again from the beginning, which a live channel doesn't. */
  returnsSameStart(): Promise<boolean>;
  contents(): Promise<FilmContents>;
  /** Like `contents`, but never from an earlier opening, when the URL may have led to another file. */
  ownContents(): Promise<FilmContents>;
  /**
   * Asks ffmpeg whether it can read the film, to find out why playback failed. A film that `hasPlayed` is always read
   * again, since the host may have replaced it. Any other is read only once each time it is opened.
   */
  isReadable(hasPlayed: boolean): Promise<boolean>;
  /** An entry for each text track in `contents`. An entry is null if the file has no index of that track's cues. */
  cueTimes(): Promise<(CueTimes | null)[]>;
  /** The cues of a text track from `start` on, as lines of an ASS file. */
  text(stream: number, start: number, signal: AbortSignal): AsyncGenerator<string>;
  feed(request: FeedRequest, signal: AbortSignal): AsyncGenerator<Uint8Array<ArrayBuffer> | FeedMessage>;
  close(): void;
}

export async function openFilm(request: FilmRequest): Promise<OpenFilm> {
  const ending = new AbortController();
  const { response, done } = await fetchCompanion('/films', { body: JSON.stringify(request), signal: ending.signal });
  if (!response.ok) {
    done();
    throw new UnreadableFilmError('The address can not be opened');
  }
  const lines = streamJsonLines<FilmOpened | FilmTraffic>(response);
  const opened = (await lines.next()).value as FilmOpened;
  const token = opened.address.split('/')[2];
  const ask = async <Result>(path: string, wanted?: object): Promise<Result> => {
    const { response, done } = await fetchCompanion(`/films/${token}/${path}`, {
      signal: ending.signal,
      body: wanted && JSON.stringify(wanted),
    });
    const reply = await response.json().finally(done);
    if (!response.ok) throw new UnreadableFilmError(reply.message, reply.reason);
    return reply;
  };
  async function* askStream<Part>(
    path: string,
    wanted: unknown,
    signal: AbortSignal,
    read: (response: Response) => AsyncGenerator<Part>,
  ): AsyncGenerator<Part> {
    const { response, done } = await fetchCompanion(`/films/${token}/${path}`, {
      body: JSON.stringify(wanted),
      signal: AbortSignal.any([signal, ending.signal]),
    });
    try {
      if (!response.ok) throw new UnreadableFilmError('The film could not be read');
      yield* read(response);
    } finally {
      done();
    }
  }
  let contents: Promise<FilmContents> | undefined;
  let cueTimes: Promise<(CueTimes | null)[]> | undefined;
  const film: OpenFilm = {
    ...opened,
    traffic: { bytes: 0, rate: 0 },
    async fetchTraffic() {
      film.traffic = await ask<FilmTraffic>('traffic').catch(() => film.traffic);
      return film.traffic;
    },
    returnsSameStart: () => ask<boolean>('begins-again').catch(() => false),
    contents: () => {
      contents ??= ask('contents', { doubted: 'none' } satisfies ContentsRequest);
      return contents;
    },
    ownContents: () => ask('contents', { doubted: 'kept' } satisfies ContentsRequest),
    isReadable: (hasPlayed) =>
      ask('contents', { doubted: hasPlayed ? 'all' : 'kept' } satisfies ContentsRequest).then(
        () => true,
        () => false,
      ),
    cueTimes: () => {
      cueTimes ??= ask('cue-times');
      return cueTimes;
    },
    text: (stream, start, signal) => askStream('text', { stream, start }, signal, streamTextLines),
    feed: (wanted, signal) => askStream('feed', wanted, signal, readFeed),
    close: () => ending.abort(),
  };
  const follow = async () => {
    for await (const traffic of lines) film.traffic = traffic as FilmTraffic;
  };
  follow()
    .catch(() => {})
    .then(() => {
      done();
      if (ending.signal.aborted) return;
      // The companion has shut down, which counts as a lost connection.
      film.traffic = { ...film.traffic, rate: 0, failure: { cause: 'reset', isFilm: true, loadMs: 0 } };
      // Sends a request, since `watchCompanion` only notices a shutdown when one fails.
      film.fetchTraffic();
    });
  return film;
}
