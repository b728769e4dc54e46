import { playAdaptive } from './adaptive';
import { type Engine, hostFailure } from './failures';
import { type OpenFilm, openFilm, UnreadableFilm } from './film';
import { playFile } from './plainFile';
import type { Road } from './road';
import { createStage } from './stage';
import type { EmitVideoEvent, VideoWishes } from './videoView';

export interface VideoPlayer {
  follow(wishes: VideoWishes): void;
  seek(time: number): void;
  seekToLive(): void;
  close(): void;
}

/** Keeps one video element playing what the app wishes. */
export function createPlayer(
  element: HTMLVideoElement,
  engine: Engine,
  emit: EmitVideoEvent,
  first: VideoWishes,
): VideoPlayer {
  const stage = createStage(element, emit, first);
  let road: Road | null = null;
  let film: OpenFilm | null = null;
  let run = 0;
  let left: Promise<unknown> = Promise.resolve();

  function leave(): void {
    run++;
    left = Promise.all([left, road?.close()]).catch(() => {});
    stage.leave();
    if (element.readyState === HTMLMediaElement.HAVE_NOTHING) element.removeAttribute('src');
    film?.close();
    road = null;
    film = null;
  }

  async function open(): Promise<void> {
    leave();
    const own = run;
    const { uri, headers = {}, type, startPositionSeconds = 0 } = stage.wishes.source;
    const opening = openFilm({ url: uri, headers }).catch((error: unknown) =>
      error instanceof UnreadableFilm ? 'address' : 'reset',
    );
    const [opened] = await Promise.all([opening, left]);
    if (typeof opened === 'string') {
      if (own !== run) return;
      // A companion that does not answer reads as a lost connection, which is worth another try.
      const failure = { cause: opened, isFilm: true, loadMs: 0 } as const;
      return emit('onError', { error: hostFailure(engine, { bytes: 0, rate: 0, failure })! });
    }
    if (own !== run) return opened.close();
    film = opened;
    stage.begin(opened, startPositionSeconds);
    road =
      type && engine === 'exo'
        ? playAdaptive(stage, opened, type, startPositionSeconds)
        : playFile(stage, opened, engine, startPositionSeconds);
  }

  open();
  return {
    follow(wishes) {
      const before = stage.wishes;
      stage.wishes = wishes;
      const address = ({ source: { uri, headers, type, reconnect } }: VideoWishes) =>
        JSON.stringify([uri, headers, type, reconnect]);
      if (address(before) !== address(wishes)) open();
      else road?.tracksWished();
      stage.follow();
    },
    seek: (time) => road?.seek(time),
    seekToLive: () => road?.seekToLive(),
    close() {
      leave();
      stage.close();
    },
  };
}
