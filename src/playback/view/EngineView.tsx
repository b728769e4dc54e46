import { useStore } from 'zustand';
import { useShallow } from 'zustand/shallow';
import { useSettings } from '#/core/settings/SettingsProvider';
import { KinzoExoPlayerView } from '#/platform/video/KinzoExoPlayerView';
import { KinzoMpvPlayerView } from '#/platform/video/KinzoMpvPlayerView';
import type { BufferConfig } from '#/platform/video/videoView';
import { effectiveRate } from '../engine/engineTransitions';
import type { PlayerEngine, PlayerEngineState } from '../engineTypes';
import { playerAudioProps } from './playerAudioSettings';

const EXOPLAYER_BUFFER_CONFIG: BufferConfig = {
  minBufferMs: 180_000,
  maxBufferMs: 180_000,
  bufferForPlaybackMs: 6000,
  bufferForPlaybackAfterRebufferMs: 10_000,
  targetBufferBytes: 100 * 2 ** 20,
};

const viewState = (state: PlayerEngineState) => ({
  activeEngine: state.activeEngine,
  source: state.source,
  paused: state.paused,
  rate: effectiveRate(state),
  resizeMode: state.aspectMode,
  selectedAudioTrack: state.selectedAudioTrack,
  selectedTextTrack: state.selectedTextTrack,
  subtitleDelayMs: state.subtitleDelayMs,
});

interface EngineViewProps {
  engine: PlayerEngine;
  /** Set if nothing shows the position, so that rare progress events are enough. */
  sparseProgress?: boolean;
}

/** The video, filling its parent. A change of engine mounts another view. */
export function EngineView({ engine, sparseProgress = false }: EngineViewProps) {
  // Not `useStoreWhileVisible`, since the film must also follow commands such as Pause while another screen covers it.
  const { activeEngine, ...state } = useStore(engine.store, useShallow(viewState));
  const settings = useSettings((state) => state.settings);
  const { audioPassthrough, ...audio } = playerAudioProps(settings);
  const { attach, handlers } = engine.view;
  const props = {
    ...state,
    ...audio,
    ...handlers,
    sparseProgress,
    bufferConfig: EXOPLAYER_BUFFER_CONFIG,
    dolbyVisionMode: settings.dolbyVisionHandling,
  };
  return activeEngine === 'mpv' ? (
    <KinzoMpvPlayerView {...props} ref={attach} audioPassthrough={audioPassthrough} />
  ) : (
    <KinzoExoPlayerView {...props} ref={attach} />
  );
}
