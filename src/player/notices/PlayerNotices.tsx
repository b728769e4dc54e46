import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useStore } from 'zustand';
import type { ControlsStore } from '../controls/controlsStore';
import type { Playback } from '../playback';
import { NoticePill } from './NoticePill';
import { SyncNotice } from './SyncNotice';

const BELOW_TITLE = 56;
const LINE_HEIGHT = 44;

/** Shown at the top, so that the notices don't cover the subtitles. */
export function PlayerNotices({ playback, controls }: { playback: Playback; controls: ControlsStore }) {
  const insets = useSafeAreaInsets();
  const aspectNotice = useStore(controls, (state) => state.aspectNotice);
  const top = insets.top + BELOW_TITLE;
  return (
    <>
      {aspectNotice && <NoticePill text={aspectNotice} place={{ top }} />}
      <SyncNotice playback={playback} top={top + LINE_HEIGHT} />
    </>
  );
}
