import type { SourceAdapter } from './adapters/adapter';
import { playAdaptive } from './adapters/adaptiveAdapter';
import { playFile } from './adapters/fileAdapter';
import { type OpenFilm, openFilm, UnreadableFilm } from './adapters/film';
import { connectionFailure, type Engine } from './failures';
import { createMediaController } from './mediaController';
import type { EmitVideoEvent, VideoProps } from './videoView';

export interface VideoPlayer {
  update(props: VideoProps): void;
  seek(time: number): void;
  seekToLive(): void;
  close(): void;
}

/** Keeps one video element playing what the props ask for. */
export function createPlayer(
  element: HTMLVideoElement,
  canvas: HTMLCanvasElement,
  engine: Engine,
  emit: EmitVideoEvent,
  first: VideoProps,
): VideoPlayer {
  const controller = createMediaController(element, canvas, emit, first, (fault) => adapter?.recover(fault));
  let adapter: SourceAdapter | null = null;
  let film: OpenFilm | null = null;
  let run = 0;
  /** Where the source begins. A seek that comes while it is being opened moves it. */
  let startAt = 0;
  let left: Promise<unknown> = Promise.resolve();

  function leave(): void {
    run++;
    left = Promise.all([left, adapter?.close()]).catch(() => {});
    controller.leave();
    if (element.readyState === HTMLMediaElement.HAVE_NOTHING) element.removeAttribute('src');
    film?.close();
    adapter = null;
    film = null;
  }

  async function open(): Promise<void> {
    controller.holdPicture();
    leave();
    const own = run;
    const {
      uri,
      headers = {},
      sharesHeaders,
      isListedAsFilm,
      type,
      startPositionSeconds = 0,
    } = controller.props.source;
    startAt = startPositionSeconds;
    const request = { url: uri, headers, sharesHeaders, isListedAsFilm, isPlaylist: type !== undefined };
    // A companion that does not answer reads as a lost connection.
    const opening = openFilm(request).catch((error: unknown) =>
      error instanceof UnreadableFilm ? 'address' : 'reset',
    );
    const [opened] = await Promise.all([opening, left]);
    if (typeof opened === 'string') {
      if (own !== run) return;
      return emit('onError', { error: connectionFailure(engine, opened) });
    }
    if (own !== run) return opened.close();
    film = opened;
    controller.begin(opened, startAt);
    adapter =
      type && engine === 'exo'
        ? playAdaptive(controller, opened, type, startAt)
        : playFile(controller, opened, engine, startAt);
  }

  open();
  return {
    update(props) {
      const before = controller.props;
      controller.props = props;
      const address = ({ source: { uri, headers, type, reconnect } }: VideoProps) =>
        JSON.stringify([uri, headers, type, reconnect]);
      if (address(before) !== address(props)) open();
      else adapter?.applyTracks();
      controller.applyProps();
    },
    seek(time) {
      startAt = time;
      adapter?.seek(time);
    },
    seekToLive: () => adapter?.seekToLive(),
    close() {
      leave();
      controller.close();
    },
  };
}
