import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useStore } from 'zustand';
import type { ControlsStore } from '../controls/controlsStore';
import type { Playback } from '../playback';
import { NoticePill } from './NoticePill';
import { SyncNotice } from './SyncNotice';

/** The word about an automatic skip stands between this one and the deck. */
const SYNC_NOTICE_LIFT = 56;

export function PlayerNotices({ playback, controls }: { playback: Playback; controls: ControlsStore }) {
  const insets = useSafeAreaInsets();
  const deckHeight = useStore(controls, (state) => state.deckHeight);
  const aspectNotice = useStore(controls, (state) => state.aspectNotice);
  return (
    <>
      <SyncNotice playback={playback} bottom={deckHeight + SYNC_NOTICE_LIFT} />
      {aspectNotice && <NoticePill text={aspectNotice} place={{ top: insets.top + 56 }} />}
    </>
  );
}
