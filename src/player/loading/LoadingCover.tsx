import { useEffect, useState } from 'react';
import { StyleSheet } from 'react-native';
import Animated from 'react-native-reanimated';
import { t } from '#/i18n/messages';
import { useEngineState } from '#/playback/usePlayerEngine';
import { fadeIn } from '../fadeIn';
import type { Playback } from '../playback';
import { PlayerLoadingOverlay, type PlayerLoadingOverlayProps } from './PlayerLoadingOverlay';

const FADE_IN_MS = 120;
const FADE_OUT_MS = 220;
/** The first picture comes a moment after the view says that it waits no more. */
const WAIT_AFTER_LOAD_MS = 180;

type LoadingCoverProps = Pick<PlayerLoadingOverlayProps, 'title' | 'imageUri' | 'logoUri'> & { playback: Playback };

/** The title's art until the film has started, and a ring over the picture for every wait after that. */
export function LoadingCover({ playback, ...art }: LoadingCoverProps) {
  const waiting = useEngineState(playback, (state) => state.buffering || state.switchCoverHeld);
  const opening = useEngineState(playback, (state) => !state.loaded || state.switchCoverHeld);
  const failed = useEngineState(playback, (state) => Boolean(state.error));
  const offline = useEngineState(playback, (state) => state.offline);
  // A cover that began as the full one leaves as the full one, and does not turn into a ring on its way out.
  const [cover, setCover] = useState<'full' | 'ring' | null>('full');
  const wanted = opening ? 'full' : 'ring';
  if (waiting && cover !== wanted) setCover(wanted);

  const delay = opening ? 0 : WAIT_AFTER_LOAD_MS;
  useEffect(() => {
    if (waiting) return;
    const gone = setTimeout(() => setCover(null), delay + FADE_OUT_MS);
    return () => clearTimeout(gone);
  }, [waiting, delay]);

  if (!cover || failed) return null;
  const fading = {
    opacity: waiting ? 1 : 0,
    transitionProperty: 'opacity',
    transitionDuration: waiting ? FADE_IN_MS : FADE_OUT_MS,
    transitionDelay: waiting ? 0 : delay,
  } as const;
  return (
    <Animated.View key={cover} style={[styles.layer, fading, cover === 'ring' && fadeIn(FADE_IN_MS)]}>
      <PlayerLoadingOverlay {...art} compact={cover === 'ring'} label={offline ? t('~1ny7f94') : null} />
    </Animated.View>
  );
}

const styles = StyleSheet.create({ layer: { ...StyleSheet.absoluteFill, pointerEvents: 'none' } });
