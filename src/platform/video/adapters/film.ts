import { streamLines, streamTextLines } from '#/platform/transfers/streamChunks';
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
import { askDevice } from '../../launch';
import { readFeed } from './feedFrames';

/** Why the companion's ffmpeg could not read a film, in its own words. */
export class UnreadableFilm extends Error {
  override name = 'UnreadableFilm';
  constructor(
    message: string,
    readonly reason: ProbeFailure = 'unreadable',
  ) {
    super(message);
  }
}

/** A film held open by the companion. It is let go, with all that works for it, by `close` or with the page. */
export interface OpenFilm extends FilmOpened {
  /** As of a moment ago; `askTraffic` asks now. */
  traffic: FilmTraffic;
  askTraffic(): Promise<FilmTraffic>;
  /** Whether its host now sends it from the same beginning as before, as it does with no live channel. */
  beginsAgain(): Promise<boolean>;
  contents(): Promise<FilmContents>;
  /** Whether it still is a film, after it has failed to play as one. What was found out before it played holds. */
  isReadable(hasPlayed: boolean): Promise<boolean>;
  /** For each text track of the contents, or null where the file does not tell. */
  cueTimes(): Promise<(CueTimes | null)[]>;
  /** A text track's cues from a moment on, as the lines of an ASS file. */
  text(stream: number, start: number, signal: AbortSignal): AsyncGenerator<string>;
  feed(request: FeedRequest, signal: AbortSignal): AsyncGenerator<Uint8Array<ArrayBuffer> | FeedMessage>;
  close(): void;
}

export async function openFilm(request: FilmRequest): Promise<OpenFilm> {
  const ending = new AbortController();
  const { response, done } = await askDevice('/films', { body: JSON.stringify(request), signal: ending.signal });
  if (!response.ok) {
    done();
    throw new UnreadableFilm('The address can not be opened');
  }
  const lines = streamLines<FilmOpened | FilmTraffic>(response);
  const opened = (await lines.next()).value as FilmOpened;
  const token = opened.address.split('/')[2];
  const ask = async <Result>(path: string, wanted?: object): Promise<Result> => {
    const { response, done } = await askDevice(`/films/${token}/${path}`, {
      signal: ending.signal,
      ...(wanted && { body: JSON.stringify(wanted) }),
    });
    const reply = await response.json().finally(done);
    if (!response.ok) throw new UnreadableFilm(reply.message, reply.reason);
    return reply;
  };
  async function* askOn<Part>(
    path: string,
    wanted: unknown,
    signal: AbortSignal,
    read: (response: Response) => AsyncGenerator<Part>,
  ): AsyncGenerator<Part> {
    const { response, done } = await askDevice(`/films/${token}/${path}`, {
      body: JSON.stringify(wanted),
      signal: AbortSignal.any([signal, ending.signal]),
    });
    try {
      if (!response.ok) throw new UnreadableFilm('The film could not be read');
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
    async askTraffic() {
      film.traffic = await ask<FilmTraffic>('traffic').catch(() => film.traffic);
      return film.traffic;
    },
    beginsAgain: () => ask<boolean>('begins-again').catch(() => false),
    contents: () => {
      contents ??= ask('contents', { doubted: 'none' } satisfies ContentsRequest);
      return contents;
    },
    isReadable: (hasPlayed) =>
      ask('contents', { doubted: hasPlayed ? 'all' : 'kept' } satisfies ContentsRequest).then(
        () => true,
        () => false,
      ),
    cueTimes: () => {
      cueTimes ??= ask('cue-times');
      return cueTimes;
    },
    text: (stream, start, signal) => askOn('text', { stream, start }, signal, streamTextLines),
    feed: (wanted, signal) => askOn('feed', wanted, signal, readFeed),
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
      // The companion has gone, and its films with it. Whoever asks why nothing comes any more learns of a lost connection.
      film.traffic = { ...film.traffic, rate: 0, failure: { cause: 'reset', isFilm: true, loadMs: 0 } };
      // Nothing else may ask the companion for a while, and `watchCompanion` tells only what a request has met.
      film.askTraffic();
    });
  return film;
}
