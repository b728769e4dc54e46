import { useEffect, useState } from 'react';
import { Pressable, Text } from 'react-native';
import { t } from '#/i18n/messages';
import { useEngineState } from '#/playback/usePlayerEngine';
import { labelWith } from '#/ui/controls/labelWith';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Playback } from '../playback';
import { NoticePill } from './NoticePill';

const SHOWN_MS = 8000;

/** Says for a while that the subtitle was brought into step by itself, with a way to take that back. */
export function SyncNotice({ playback, bottom }: { playback: Playback; bottom: number }) {
  const styles = useThemedStyles(themedStyles);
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
    <NoticePill text={t('Subtitle timing adjusted')} place={{ bottom }}>
      <Pressable
        role="button"
        aria-label={labelWith(t('Undo'), t('Undo subtitle timing adjustment'))}
        hitSlop={12}
        onPress={() => playback.sendCommand({ type: 'undoSubtitleSync' })}
      >
        <Text style={styles.undo}>{t('Undo')}</Text>
      </Pressable>
    </NoticePill>
  );
}

const themedStyles = themed((colors) => ({
  undo: { color: colors.primary, fontSize: 14, fontWeight: '800' },
}));
