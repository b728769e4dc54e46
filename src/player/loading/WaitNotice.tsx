import { useWindowDimensions } from 'react-native';
import { t } from '#/i18n/messages';
import { useEngineState } from '#/playback/usePlayerEngine';
import { NoticeButton, NoticePill } from '../notices/NoticePill';
import type { Playback } from '../playback';

/** Between the ring, in the middle of the screen, and the words. */
const BELOW_RING = 36;

/** Says what a film that has stopped waits for, where that is more than a moment's data. */
export function WaitNotice({ playback }: { playback: Playback }) {
  const { height } = useWindowDimensions();
  const offline = useEngineState(playback, (state) => state.offline);
  const reconnecting = useEngineState(playback, (state) => state.reconnecting);
  const place = { top: height / 2 + BELOW_RING };
  if (offline) return <NoticePill text={t('Waiting for connection')} place={place} />;
  if (!reconnecting) return null;
  return (
    <NoticePill text={t('Waiting for the source to answer')} place={place}>
      <NoticeButton text={t('Try now')} onPress={() => playback.sendCommand({ type: 'reconnect' })} />
    </NoticePill>
  );
}
