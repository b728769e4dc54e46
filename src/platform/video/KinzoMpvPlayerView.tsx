import { EngineView } from './EngineView';
import type { VideoViewProps } from './videoView';

/** Plays every container and format through ffmpeg in the companion. Fails with "MPV_UNAVAILABLE" if there is none. */
export function KinzoMpvPlayerView(props: VideoViewProps) {
  return <EngineView {...props} engine="mpv" />;
}
