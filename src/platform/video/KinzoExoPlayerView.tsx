import { PlayerView } from './PlayerView';
import type { VideoViewProps } from './videoView';

/** Plays films in the browser itself. If the browser can't decode a film, the error names the missing decoder. */
export function KinzoExoPlayerView(props: VideoViewProps) {
  return <PlayerView {...props} engine="exo" />;
}
