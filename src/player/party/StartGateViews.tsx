import { ActivityIndicator, StyleSheet, Text, View } from 'react-native';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import type { Arming } from '#/party/rules/startGate';
import { partyGateWaitingLabel } from '#/party/timing/partyTiming';
import { useWatchParty } from '#/party/WatchPartyProvider';
import { animation } from '#/platform/views/animations';
import { LogoOrTitle } from '#/playback/loading/PlayerLoadingOverlay';
import { NimboButton } from '#/ui/controls/NimboButton';
import { motion } from '#/ui/theme/motion';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { lostConnectionText } from './partyNotices';

const shrink = animation({ from: { transform: [{ scale: 1.35 }] } }, { duration: 320, curve: motion.easeOut });

export function CountdownView({ seconds }: { seconds: number }) {
  return (
    <View role="timer" aria-label={t('Starting together…')} style={styles.centre}>
      <View key={seconds} style={shrink}>
        <Text style={styles.number}>{seconds}</Text>
      </View>
      <Text style={styles.title}>{t('Starting together…')}</Text>
    </View>
  );
}

export function ArmingView({ arming, logoUri }: { arming: Arming; logoUri: string | null | undefined }) {
  const colors = useThemeColors();
  const myUserId = useAuth(({ user }) => user?.id ?? null);
  const participants = useWatchParty((party) => party.participants);
  const lostConnection = useWatchParty(lostConnectionText);
  const title = useWatchParty((party) => party.media?.title);
  const isHost = useWatchParty((party) => party.isHost);
  const forceStart = useWatchParty((party) => party.forceStart);
  return (
    <View style={[styles.centre, styles.touchable]}>
      <View role="status" style={styles.words}>
        <LogoOrTitle logoUri={logoUri} title={title} />
        <ActivityIndicator aria-hidden color={colors.primary} />
        <Text style={styles.title}>{t('Getting everyone ready…')}</Text>
        <Text style={styles.line}>
          {lostConnection ?? partyGateWaitingLabel(arming.pending, participants, myUserId)}
        </Text>
      </View>
      {isHost && arming.waitingTooLong && <NimboButton label={t('Start without them')} onPress={() => forceStart()} />}
    </View>
  );
}

/** Darkens the video, but not the controls, so that the close button stays visible. */
export const GateScrim = () => <View style={styles.scrim} />;

const styles = StyleSheet.create({
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(0, 0, 0, 0.7)', pointerEvents: 'none' },
  centre: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 12,
    padding: 24,
    pointerEvents: 'none',
  },
  touchable: { pointerEvents: 'box-none' },
  words: { alignSelf: 'stretch', alignItems: 'center', gap: 10, pointerEvents: 'none' },
  number: { color: '#fff', fontSize: 96, lineHeight: 104, fontWeight: '800', fontVariant: ['tabular-nums'] },
  title: { color: '#fff', fontSize: 17, fontWeight: '700', textAlign: 'center' },
  line: { color: 'rgba(255, 255, 255, 0.8)', fontSize: 14, textAlign: 'center' },
});
