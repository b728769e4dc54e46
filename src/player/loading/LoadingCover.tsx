import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { orRestartHint } from '#/core/requests/restartHint';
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
/** Delay of the cover's fade-out, since the first frame appears shortly after the view reports the end of buffering. */
const WAIT_AFTER_LOAD_MS = 180;

type LoadingCoverProps = Pick<PlayerLoadingOverlayProps, 'title' | 'imageUri' | 'logoUri'> & {
  playback: Playback;
  onChangeSource: () => void;
  onClose: () => void;
};

/** Whether the loading cover hides the video and its controls, which then ignore presses and keys. */
export const isVideoCovered = ({ buffering, loaded, switchCoverHeld, error }: PlayerEngineState): boolean =>
  !error && (switchCoverHeld || (buffering && !loaded));

/** Shows the title's artwork until playback starts, and a spinner over the video whenever it buffers later. */
export function LoadingCover({ playback, onChangeSource, onClose, ...art }: LoadingCoverProps) {
  const waiting = useEngineState(playback, (state) => state.buffering || state.switchCoverHeld);
  const opening = useEngineState(playback, (state) => !state.loaded || state.switchCoverHeld);
  const failed = useEngineState(playback, (state) => Boolean(state.error));
  const awaitsConnection = useEngineState(playback, (state) => state.awaitsConnection);
  const hidesAll = useEngineState(playback, isVideoCovered);
  const insets = useSafeAreaInsets();
  // Keeps the kind of cover during its fade-out, so that a full one doesn't turn into a spinner.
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
          label={awaitsConnection ? orRestartHint(t('Waiting for connection')) : null}
        />
        {hidesAll && (
          <View style={[styles.back, { top: Math.max(insets.top, 8) + 4, start: insets.left + 12 }]}>
            <ControlButton label={t('Close player')} icon={ChevronDown} size={26} onPress={onClose} />
          </View>
        )}
      </View>
      {/* The full cover itself says that it waits for a connection. */}
      {waiting && (cover === 'ring' || !awaitsConnection) && (
        <WaitNotice cover={cover} playback={playback} onChangeSource={onChangeSource} />
      )}
    </>
  );
}

const appearing = fadeIn(FADE_IN_MS);

const styles = StyleSheet.create({ layer: StyleSheet.absoluteFill, back: { position: 'absolute' } });
