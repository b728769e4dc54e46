import { EngineView } from './EngineView';
import type { VideoViewProps } from './videoView';

/** Plays every container and format through ffmpeg in the companion; "MPV_UNAVAILABLE" where there is none. */
export function KinzoMpvPlayerView(props: VideoViewProps) {
  return <EngineView {...props} engine="mpv" />;
}
