import { useEffect, useState } from 'react';
import { t } from '#/i18n/messages';
import { useEngineState } from '#/playback/usePlayerEngine';
import type { Playback } from '../playback';
import { NoticeButton, NoticePill } from './NoticePill';

const SHOWN_MS = 8000;

/** Shows for a while that the subtitle was synced automatically, with an Undo button. */
export function SyncNotice({ playback, top }: { playback: Playback; top: number }) {
  const noticeId = useEngineState(playback, (state) => state.subtitleSyncNoticeId);
  const isActive = useEngineState(playback, (state) => state.subtitleSyncActive);
  const [doneId, setDoneId] = useState(0);
  const isDue = noticeId > 0 && noticeId !== doneId;
  if (isDue && !isActive) setDoneId(noticeId);
  useEffect(() => {
    if (!isDue) return;
    const timer = setTimeout(() => setDoneId(noticeId), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [isDue, noticeId]);

  if (!isDue) return null;
  return (
    <NoticePill text={t('Subtitle timing adjusted')} place={{ top }}>
      <NoticeButton
        text={t('Undo')}
        label={t('Undo subtitle timing adjustment')}
        onPress={() => playback.sendCommand({ type: 'undoSubtitleSync' })}
      />
    </NoticePill>
  );
}
