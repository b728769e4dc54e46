import { PlayerView } from './PlayerView';
import type { VideoViewProps } from './videoView';

/** Plays all formats through ffmpeg in the companion. Without ffmpeg, it fails with the error "MPV_UNAVAILABLE". */
export function KinzoMpvPlayerView(props: VideoViewProps) {
  return <PlayerView {...props} engine="mpv" />;
}
