import { EngineView } from './EngineView';
import type { VideoViewProps } from './videoView';

/** The browser's own player. What it has no decoder for ends in an error that names it. */
export function KinzoExoPlayerView(props: VideoViewProps) {
  return <EngineView {...props} engine="exo" />;
}
