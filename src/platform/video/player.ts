import type { SourceAdapter } from './adapters/adapter';
import { playAdaptive } from './adapters/adaptiveAdapter';
import { playFile } from './adapters/fileAdapter';
import { type OpenFilm, openFilm, UnreadableFilmError } from './adapters/film';
import { connectionFailure, type EngineName } from './failures';
import { createMediaController } from './mediaController';
import type { EmitVideoEvent, VideoProps } from './videoView';

export interface VideoPlayer {
  update(props: VideoProps): void;
  seek(time: number): void;
  seekToLive(): void;
  close(): void;
}

/**
 * An audio error within this time after the start doesn't mean that the sound output was lost, but that the film may
 * need to be converted.
 */
const HEARD_AFTER_S = 1;

export function createPlayer(
  element: HTMLVideoElement,
  canvas: HTMLCanvasElement,
  engine: EngineName,
  emit: EmitVideoEvent,
  first: VideoProps,
): VideoPlayer {
  const controller = createMediaController(element, canvas, emit, first, (fault) => adapter?.recover(fault));
  let adapter: SourceAdapter | null = null;
  let film: OpenFilm | null = null;
  let run = 0;
  /** The start position or the last seek. A source that is still being opened will start there. */
  let startAt = 0;
  let left: Promise<unknown> = Promise.resolve();
  /** The sound output was lost, and there was no other one. */
  let isWithoutSound = false;

  function leave(): void {
    run++;
    left = Promise.all([left, adapter?.close()]).catch(() => {});
    controller.leave();
    if (element.readyState === HTMLMediaElement.HAVE_NOTHING) element.removeAttribute('src');
    film?.close();
    adapter = null;
    film = null;
  }

  async function open(at = controller.props.source.startPositionSeconds ?? 0): Promise<void> {
    controller.freezeFrame();
    leave();
    const own = run;
    const { uri, headers = {}, sharesHeaders, isListedAsFilm, isListedAsChannel, type } = controller.props.source;
    startAt = at;
    const request = {
      url: uri,
      headers,
      sharesHeaders,
      isListedAsFilm,
      isListedAsChannel,
      isPlaylist: type !== undefined,
    };
    // If the companion can't be reached, that counts as a lost connection.
    const opening = openFilm(request).catch((error: unknown) =>
      error instanceof UnreadableFilmError ? 'address' : 'reset',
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

  // Chromium fails when the sound output disappears, such as an unplugged headset. If there is another output, the film
  // continues there. Otherwise it is paused, as on a phone, and Play opens it again: a live channel at its live edge,
  // anything else where it stopped.
  element.addEventListener('error', async () => {
    if (!film || !element.error?.message.includes('AUDIO_RENDERER_ERROR')) return;
    const now = controller.now();
    if (Math.abs(now - startAt) < HEARD_AFTER_S) return;
    startAt = controller.origin > 0 ? 0 : now;
    controller.freezeFrame();
    leave();
    const own = run;
    const devices = await navigator.mediaDevices.enumerateDevices();
    if (own !== run) return;
    isWithoutSound = !devices.some(({ kind }) => kind === 'audiooutput');
    if (!isWithoutSound) return open(startAt);
    emit('onBuffer', { isBuffering: false });
    emit('onPausedByDevice', { paused: true });
  });

  open();
  return {
    update(props) {
      const before = controller.props;
      controller.props = props;
      const address = ({ source: { uri, headers, type, reconnect } }: VideoProps) =>
        JSON.stringify([uri, headers, type, reconnect]);
      if (address(before) !== address(props)) {
        isWithoutSound = false;
        open();
      } else if (isWithoutSound && !film && before.paused && !props.paused) open(startAt);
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
