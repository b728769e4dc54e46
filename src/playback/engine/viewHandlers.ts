import type { VideoEvents } from '#/platform/video/videoView';
import type { EngineViewHandlers } from '../engineTypes';
import type { ErrorPipeline } from '../failures/errorPipeline';
import type { ProgressSaving } from '../progress/progressSaving';
import type { PlaybackReports } from '../reports/playbackReports';
import type { EngineContext } from './engineContext';
import type { StateChanges } from './engineState';
import {
  afterBandwidth,
  afterBuffer,
  afterEnd,
  afterLoad,
  afterProgress,
  afterSeek,
  isBeforeStart,
} from './engineTransitions';

interface EngineParts {
  progress: ProgressSaving;
  reports: PlaybackReports;
  errors: ErrorPipeline;
  setPaused(paused: boolean): void;
}

/** Each event updates the state first, then notifies the modules that need it. */
export function createViewHandlers(engine: EngineContext, { progress, reports, errors, setPaused }: EngineParts) {
  function changeByReport(changes: StateChanges, { isLive = false }: VideoEvents['onLoad' | 'onProgress']): void {
    engine.change(changes);
    if (changes.liveVerdict !== 'live') return;
    engine.services.log(`live source: engineLive=${isLive} duration=${engine.state.duration}`);
  }

  return {
    ...engine.tracks.handlers,
    onLoad({ nativeEvent: event }) {
      const { timeToLoadMs, recovery } = engine.state;
      engine.cancel('finalError');
      changeByReport(afterLoad(engine.state, event, engine.now()), event);
      reports.onLoad(timeToLoadMs === undefined, recovery);
      progress.onLoad(event.currentTime);
    },
    onProgress({ nativeEvent: event }) {
      changeByReport(afterProgress(engine.state, event, engine.now()), event);
      if (!isBeforeStart(engine.state)) progress.onProgress();
    },
    onSeek({ nativeEvent: { seekTime } }) {
      const now = engine.now();
      engine.change(afterSeek(seekTime, now));
      engine.watchdog.onSeek(now.monotonic, seekTime);
      progress.onSeek();
    },
    onBuffer: ({ nativeEvent }) => engine.change(afterBuffer(engine.state, nativeEvent.isBuffering, engine.now())),
    onEnd() {
      engine.change(afterEnd(engine.state));
      progress.onEnd();
    },
    onError: ({ nativeEvent }) => errors.handlePlaybackError(nativeEvent.error),
    onBandwidthUpdate: ({ nativeEvent }) => engine.change(afterBandwidth(nativeEvent.bitrate, engine.now())),
    onDecoderInit: ({ nativeEvent }) =>
      engine.change({ decoderInitMs: engine.state.decoderInitMs ?? Math.max(0, nativeEvent.initMs) }),
    onPlayerLog: ({ nativeEvent: { level, source, text } }) =>
      reports.logRing.add(level, source, text, engine.now().wall),
    onChapters: ({ nativeEvent }) =>
      engine.change({
        chapters: nativeEvent.chapters
          .filter(({ start }) => Number.isFinite(start))
          .map(({ title = '', start }) => ({ title, start })),
      }),
    onPausedByDevice: ({ nativeEvent }) => setPaused(nativeEvent.paused),
  } satisfies EngineViewHandlers;
}
