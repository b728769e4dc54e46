import { useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { useWatchParty } from '#/party/WatchPartyProvider';
import { useEngineState } from '#/playback/usePlayerEngine';
import { ChevronDown, Users } from '#/ui/icons/icons';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { canPause, playsWithParty } from '../party/partyRole';
import type { Playback } from '../playback';
import { Badge } from './Badge';
import { ControlButton } from './ControlButton';
import { playbackEndAt, playerClock } from './playerClock';

const MINUTE_MS = 60_000;
/** Height of the close button. */
const BAR_HEIGHT = 44;

export interface TopBarProps {
  playback: Playback;
  title: string | undefined;
  episodeLine: string | null;
  onClose: () => void;
}

export function TopBar({ playback, title, episodeLine, onClose }: TopBarProps) {
  const colors = useThemeColors();
  const engine = useEngineState(playback, (state) => (state.loaded && !state.error ? state.activeEngine : null));
  return (
    <View style={styles.bar}>
      <ControlButton label={t('Close player')} icon={ChevronDown} size={26} onPress={onClose} />
      <View style={styles.titles}>
        <Text role="heading" numberOfLines={1} style={styles.title}>
          {title}
        </Text>
        {episodeLine && (
          <Text numberOfLines={1} style={styles.episode}>
            {episodeLine}
          </Text>
        )}
      </View>
      <View style={styles.status}>
        <PartyBadges />
        <View style={styles.engineAndClock}>
          {engine === 'exo' && <Badge text={t('Exo')} dotColor={colors.primary} />}
          {engine === 'mpv' && <Badge text={t('MPV')} dotColor={colors.segCredits} />}
          <Clock playback={playback} />
        </View>
      </View>
    </View>
  );
}

function PartyBadges() {
  const colors = useThemeColors();
  const count = useWatchParty((party) => (playsWithParty(party) ? party.participants.length : null));
  const isLocked = !useWatchParty(canPause);
  const hostConnected = useWatchParty((party) => party.hostConnected);
  if (count === null) return null;
  return (
    <>
      <Badge
        text={String(count)}
        label={t('In the room ({length})', { length: count })}
        icon={<Users size={13} color={colors.primary} />}
      />
      {isLocked && <Badge text={hostConnected ? t('Host controls') : t('Host away')} />}
    </>
  );
}

function Clock({ playback }: { playback: Playback }) {
  const [now, setNow] = useState(Date.now);
  // Updates `now` with each new position and each minute, since the end time depends on both.
  useEffect(() => {
    const tick = () => setNow(Date.now());
    const nextMinute = setTimeout(tick, MINUTE_MS - (now % MINUTE_MS));
    const end = playback.store.subscribe(() => Date.now() - now >= 1000 && tick());
    return () => {
      clearTimeout(nextMinute);
      end();
    };
  }, [playback, now]);
  const end = useEngineState(playback, ({ time, duration, playbackRate, isLive }) => {
    const endAt = playbackEndAt(now, time, duration, playbackRate, isLive);
    return endAt === null ? null : playerClock(endAt);
  });
  return (
    <View style={styles.clock}>
      <Text numberOfLines={1} style={styles.time}>
        {playerClock(now)}
      </Text>
      {end && (
        <Text numberOfLines={1} style={styles.end}>
          {t('Ends at {playerClock}', { playerClock: end })}
        </Text>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  bar: { flexDirection: 'row', alignItems: 'center', gap: 8, pointerEvents: 'box-none' },
  titles: { flexGrow: 1, flexShrink: 1, pointerEvents: 'none' },
  title: { color: '#fff', fontSize: 17, fontWeight: '800' },
  episode: { color: 'rgba(255, 255, 255, 0.75)', fontSize: 13, fontWeight: '600' },
  // Next to a long title, this shrinks first, down to the width of its widest child.
  status: {
    flexShrink: 1000,
    minWidth: 'auto',
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    paddingEnd: 8,
    pointerEvents: 'none',
  },
  // The engine badge wraps below the clock if a long title needs the space.
  engineAndClock: {
    flexShrink: 1,
    minWidth: 'auto',
    height: BAR_HEIGHT,
    flexDirection: 'row',
    flexWrap: 'wrap-reverse',
    alignContent: 'flex-end',
    alignItems: 'center',
    justifyContent: 'flex-end',
    columnGap: 10,
  },
  clock: { minHeight: BAR_HEIGHT, alignItems: 'flex-end', justifyContent: 'center' },
  time: { color: '#fff', fontSize: 15, fontWeight: '700', fontVariant: ['tabular-nums'] },
  end: { color: 'rgba(255, 255, 255, 0.75)', fontSize: 11, fontWeight: '600' },
});
