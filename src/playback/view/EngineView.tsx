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
  /** Nothing shows the position or follows it closely. */
  sparseProgress?: boolean;
}

/** The picture, filling its parent: the view of whichever engine plays, built anew when that changes. */
export function EngineView({ engine, sparseProgress = false }: EngineViewProps) {
  // Also beneath another screen: a film that is told to pause must hear it.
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
