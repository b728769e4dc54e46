import { playAdaptive } from './adaptive';
import { type Engine, hostFailure } from './failures';
import { type OpenFilm, openFilm } from './film';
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
    element.pause();
    if (element.readyState === HTMLMediaElement.HAVE_NOTHING) element.removeAttribute('src');
    film?.close();
    road = null;
    film = null;
  }

  async function open(): Promise<void> {
    leave();
    const own = run;
    const { uri, headers = {}, type, startPositionSeconds = 0 } = stage.wishes.source;
    const [opened] = await Promise.all([openFilm({ url: uri, headers }).catch(() => null), left]);
    if (own !== run) return opened?.close();
    if (!opened) {
      const failure = { cause: 'address', isFilm: true, loadMs: 0 } as const;
      return emit('onError', { error: hostFailure(engine, { bytes: 0, rate: 0, failure })! });
    }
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
