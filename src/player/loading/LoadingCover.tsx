import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { transition } from '#/platform/views/transitions';
import type { PlayerEngineState } from '#/playback/engineTypes';
import { PlayerLoadingOverlay, type PlayerLoadingOverlayProps } from '#/playback/loading/PlayerLoadingOverlay';
import { useEngineState } from '#/playback/usePlayerEngine';
import { ChevronDown } from '#/ui/icons/icons';
import { fadeIn } from '#/ui/motion/fadeAndSpin';
import { motion } from '#/ui/theme/motion';
import { ControlButton } from '../controls/ControlButton';
import type { Playback } from '../playback';
import { WaitNotice } from './WaitNotice';

const FADE_IN_MS = 120;
const FADE_OUT_MS = 220;
/** The first picture comes a moment after the view says that it waits no more. */
const WAIT_AFTER_LOAD_MS = 180;

type LoadingCoverProps = Pick<PlayerLoadingOverlayProps, 'title' | 'imageUri' | 'logoUri'> & {
  playback: Playback;
  onChangeSource: () => void;
  onClose: () => void;
};

/** Nothing of the film and its controls can be seen: they take no press, and the keyboard does not reach them. */
export const isHidden = ({ buffering, loaded, switchCoverHeld, error }: PlayerEngineState): boolean =>
  !error && (switchCoverHeld || (buffering && !loaded));

/** The title's art until the film has started, and a ring over the picture for every wait after that. */
export function LoadingCover({ playback, onChangeSource, onClose, ...art }: LoadingCoverProps) {
  const waiting = useEngineState(playback, (state) => state.buffering || state.switchCoverHeld);
  const opening = useEngineState(playback, (state) => !state.loaded || state.switchCoverHeld);
  const failed = useEngineState(playback, (state) => Boolean(state.error));
  const offline = useEngineState(playback, (state) => state.offline);
  const hidesAll = useEngineState(playback, isHidden);
  const insets = useSafeAreaInsets();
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
  const fading = transition(waiting ? FADE_IN_MS : FADE_OUT_MS, { opacity: motion.ease }, waiting ? 0 : delay);
  return (
    <>
      <View
        key={cover}
        style={[
          styles.layer,
          { opacity: waiting ? 1 : 0, pointerEvents: hidesAll ? 'auto' : 'none' },
          fading,
          cover === 'ring' && appearing,
        ]}
      >
        <PlayerLoadingOverlay
          {...art}
          compact={cover === 'ring'}
          label={offline ? t('Waiting for connection') : null}
        />
        {hidesAll && (
          <View style={[styles.back, { top: Math.max(insets.top, 8) + 4, start: insets.left + 12 }]}>
            <ControlButton label={t('Close player')} icon={ChevronDown} size={26} onPress={onClose} />
          </View>
        )}
      </View>
      {waiting && cover === 'ring' && <WaitNotice playback={playback} onChangeSource={onChangeSource} />}
    </>
  );
}

const appearing = fadeIn(FADE_IN_MS);

const styles = StyleSheet.create({ layer: StyleSheet.absoluteFill, back: { position: 'absolute' } });
