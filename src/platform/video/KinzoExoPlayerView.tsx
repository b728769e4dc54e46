import { EngineView } from './EngineView';
import type { VideoViewProps } from './videoView';

/** Plays films in the browser itself. If that can't decode one, the error names the missing decoder. */
export function KinzoExoPlayerView(props: VideoViewProps) {
  return <EngineView {...props} engine="exo" />;
}
