import { useEffect, useState } from 'react';
import { useWindowDimensions } from 'react-native';
import { orRestartHint } from '#/core/requests/restartHint';
import { t } from '#/i18n/messages';
import { OFFER_OTHER_SOURCES_AFTER_MS } from '#/playback/failures/waits';
import { useEngineState } from '#/playback/usePlayerEngine';
import { NoticeButton, NoticePill } from '../notices/NoticePill';
import type { Playback } from '../playback';

/** Distance of the text from the screen's centre, where the spinner is, or the title with the loading bar. */
const BELOW_CENTRE = { ring: 36, full: 92 };

interface WaitNoticeProps {
  cover: keyof typeof BELOW_CENTRE;
  playback: Playback;
  onChangeSource: () => void;
}

/** Tells why a film has stopped, unless it is only buffering. */
export function WaitNotice({ cover, playback, onChangeSource }: WaitNoticeProps) {
  const { height } = useWindowDimensions();
  const awaitsConnection = useEngineState(playback, (state) => state.awaitsConnection);
  const reconnecting = useEngineState(playback, (state) => state.reconnecting);
  const receiving = useEngineState(playback, (state) => state.receiving);
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    if (!reconnecting) return;
    const timer = setTimeout(() => setLong(true), OFFER_OTHER_SOURCES_AFTER_MS);
    return () => {
      clearTimeout(timer);
      setLong(false);
    };
  }, [reconnecting]);
  const place = { top: height / 2 + BELOW_CENTRE[cover] };
  if (awaitsConnection) return <NoticePill text={orRestartHint(t('Waiting for connection'))} place={place} />;
  if (!reconnecting) return null;
  return (
    <NoticePill text={receiving ? t('The source is slow') : t('Waiting for the source to answer')} place={place}>
      <NoticeButton text={t('Try now')} onPress={() => playback.sendCommand({ type: 'reconnect' })} />
      {isLong && <NoticeButton text={t('Change source')} onPress={onChangeSource} />}
    </NoticePill>
  );
}
