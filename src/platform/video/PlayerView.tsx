import { useEffect, useImperativeHandle, useRef } from 'react';
import type { EngineName } from './failures';
import { createPlayer, type VideoPlayer } from './player';
import type { EmitVideoEvent, VideoViewProps } from './videoView';

const FILL = { position: 'absolute', inset: 0, width: '100%', height: '100%' } as const;

export function PlayerView({ engine, ref, ...props }: VideoViewProps & { engine: EngineName }) {
  const element = useRef<HTMLVideoElement>(null);
  const frozenFrame = useRef<HTMLCanvasElement>(null);
  const player = useRef<VideoPlayer | null>(null);
  const latest = useRef(props);

  useEffect(() => {
    latest.current = props;
    player.current?.update(props);
  });

  useEffect(() => {
    if (!element.current || !frozenFrame.current) return;
    const emit: EmitVideoEvent = (name, payload) => latest.current[name]?.({ nativeEvent: payload } as never);
    const own = createPlayer(element.current, frozenFrame.current, engine, emit, latest.current);
    player.current = own;
    return () => {
      player.current = null;
      own.close();
    };
  }, [engine]);

  useImperativeHandle(ref, () => ({
    command(name, [time]) {
      if (name === 'seekToLive') player.current?.seekToLive();
      else if (typeof time === 'number' && Number.isFinite(time)) player.current?.seek(Math.max(0, time));
    },
  }));

  return (
    <>
      <video
        ref={element}
        playsInline
        disablePictureInPicture
        // Firefox makes the element a Tab stop, although it shows no controls.
        tabIndex={-1}
        style={{ ...FILL, backgroundColor: '#000' }}
      />
      <canvas
        ref={frozenFrame}
        hidden
        style={{ ...FILL, objectFit: props.resizeMode === 'cover' ? 'cover' : 'contain' }}
      />
    </>
  );
}
