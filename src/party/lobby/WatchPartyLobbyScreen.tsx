import { type ComponentRef, useRef } from 'react';
import { ScrollView, StyleSheet, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useAuth } from '#/core/session/AuthProvider';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { formatPlayerTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import { useLibraryStore } from '#/library/LibraryProvider';
import { NimboButton } from '#/ui/controls/NimboButton';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { Share2, X } from '#/ui/icons/icons';
import { TABLET_BREAKPOINT, useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { NimboIn } from '#/ui/motion/NimboIn';
import { useKeyboardOverlap } from '#/ui/text/keyboardOverlap';
import { withAlpha } from '#/ui/theme/colors';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PillButton } from '../controls/PillButton';
import { Poster } from '../controls/Poster';
import { partyStyles } from '../controls/partyStyles';
import { WarningBanner } from '../controls/WarningBanner';
import { FriendNotices } from '../invites/FriendNotices';
import type { PartyMedia, PartyMember } from '../partyProtocol';
import { shareParty } from '../screens/shareParty';
import { useWatchParty } from '../WatchPartyProvider';
import { lobbyPrimaryAction, partyRulesSummary } from '../watchPartySetup';
import { LobbyBackdropArt } from './LobbyBackdropArt';
import { LobbyTabs, useLobbyTabs } from './LobbyTabs';
import type { LobbySourcesStore } from './lobbySourcesStore';
import { useLobby } from './useLobby';

/** In a smaller window, such as a heavily zoomed page, the whole lobby scrolls. */
const ROOMY = { width: 560, height: 400 };

export function WatchPartyLobbyScreen() {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const insets = useSafeAreaInsets();
  const screen = useRef<ComponentRef<typeof View>>(null);
  const keyboard = useKeyboardOverlap(screen);
  const { media, sources, countdown, handOver, leave } = useLobby();
  const { width, height } = useResponsiveLayout();
  // On a phone in landscape, or above the on-screen keyboard, the header is beside the tabs, for lack of room.
  const isLow = height - keyboard < TABLET_BREAKPOINT && width > height;
  const isSmall = height < ROOMY.height && width < ROOMY.width;
  const tabs = <LobbyTabs sources={sources} {...useLobbyTabs()} />;
  const footer = <LobbyFooter sources={sources} onJoinNow={handOver} />;

  return (
    <View ref={screen} style={[shared.screen, { paddingTop: insets.top, paddingBottom: keyboard || insets.bottom }]}>
      {media && (
        <>
          <LobbyBackdropArt media={media} />
          {isSmall ? (
            <ScrollView contentContainerStyle={[shared.column, styles.head, styles.whole]}>
              <LobbyHeader media={media} onLeave={leave} />
              {footer}
              <View style={[styles.head, { height: height - 2 * spacing.md }]}>{tabs}</View>
            </ScrollView>
          ) : (
            <View style={[shared.column, styles.column]}>
              <View style={[styles.part, isLow && styles.sideBySide]}>
                {isLow ? (
                  // Scrolls, since a notice about a friend may not fit below the room code.
                  <ScrollView style={styles.part} contentContainerStyle={styles.head}>
                    <LobbyHeader media={media} onLeave={leave} />
                  </ScrollView>
                ) : (
                  <View style={styles.head}>
                    <LobbyHeader media={media} onLeave={leave} />
                  </View>
                )}
                <View style={styles.part}>{tabs}</View>
              </View>
              {footer}
            </View>
          )}
        </>
      )}
      {media && countdown !== null && (
        <View role="timer" style={styles.countdown}>
          <NimboIn key={countdown} duration={320}>
            <Text style={styles.seconds}>{countdown}</Text>
          </NimboIn>
          <Text style={shared.name}>{t('Starting together…')}</Text>
        </View>
      )}
    </View>
  );
}

function LobbyHeader({ media, onLeave }: { media: PartyMedia; onLeave: () => void }) {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  const party = useWatchParty();
  const { season, episode } = media;
  return (
    <>
      <View style={[shared.row, styles.wrapping]}>
        {!!media.poster && <Poster of={media} width={52} />}
        <View style={[shared.fill, styles.heading]}>
          <Text style={[shared.caption, shared.accent]}>{t('Watch Party lobby')}</Text>
          <Text role="heading" numberOfLines={2} style={styles.title}>
            {media.title}
          </Text>
          {season != null && episode != null && (
            <Text style={shared.note}>
              {t('S{season} · E{episode}', { season: String(season), episode: String(episode) })}
            </Text>
          )}
        </View>
        <PillButton
          kind="secondary"
          icon={X}
          label={party.isHost ? t('End') : t('Leave')}
          accessibilityLabel={party.isHost ? t('End the party') : t('Leave the party')}
          onPress={onLeave}
        />
      </View>
      <FriendNotices inLobby />
      <View style={shared.stack}>
        <NimboPressable
          role="button"
          accessibilityHint={t('Share party link, room code {value}', { value: party.roomCode ?? '' })}
          pressScale={0.99}
          onPress={() => shareParty(party)}
          style={[shared.card, shared.line, styles.wrapping]}
        >
          <View style={[shared.fill, styles.wholeCode]}>
            <Text style={shared.note}>{t('Room code')}</Text>
            <Text testID="room-code" style={[styles.title, styles.code]}>
              {party.roomCode}
            </Text>
          </View>
          <Share2 size={16} color={primary} />
          <Text style={[shared.name, shared.accent]}>{t('Share')}</Text>
        </NimboPressable>
        <Text style={[shared.note, shared.centered]}>{partyRulesSummary(party.settings)}</Text>
      </View>
      {party.connectionLost && <WarningBanner text={t('Connection lost. Reconnecting...')} />}
      {!party.hostConnected && <WarningBanner text={t('Host disconnected. Waiting for them to return.')} />}
    </>
  );
}

function LobbyFooter({ sources, onJoinNow }: { sources: LobbySourcesStore; onJoinNow: () => void }) {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const library = useLibraryStore();
  const { isHost, media, participants, readyUserIds, joinedInProgressAt, emitStartAt, emitReady, getFilmPosition } =
    useWatchParty();
  const iAmReady = readyUserIds.includes(useAuth((auth) => auth.user?.id ?? ''));
  const sourceReady = useStoreWhileVisible(sources.store, ({ probe }) => probe === 'ready');
  const guests = participants.filter((member) => !member.isHost);
  const isReady = ({ userId, present = true }: PartyMember) => present && readyUserIds.includes(userId);
  const { kind, label, enabled, note } = lobbyPrimaryAction({
    isHost,
    hostHasSource: !isHost || sourceReady,
    guestCount: guests.length,
    readyGuestCount: guests.filter(isReady).length,
    joinedInProgress: joinedInProgressAt !== null,
    sourceReady,
    iAmReady,
  });
  /** Starts at the party's current position in the film, or at the host's own progress in a new film. */
  function start(): void {
    const { imdbId = '', season, episode } = media ?? {};
    const row = library.getState().getProgress(imdbId, season ?? undefined, episode ?? undefined);
    emitStartAt(getFilmPosition() ?? resumeSecondsFor(row) ?? 0);
  }
  const actions = { start, ready: () => emitReady(!iAmReady), 'join-now': onJoinNow };
  return (
    <View style={[shared.row, styles.footer]}>
      <Text role="status" numberOfLines={2} style={[shared.note, shared.fill]}>
        {kind === 'join-now'
          ? t("Already playing: you'll join at {formatClock}.", {
              formatClock: formatPlayerTime(joinedInProgressAt ?? 0),
            })
          : note}
      </Text>
      <NimboButton label={label} disabled={!enabled} onPress={actions[kind]} style={styles.primary} />
    </View>
  );
}

const themedStyles = themed((colors) => ({
  column: { flex: 1, maxWidth: 900, gap: spacing.md, paddingVertical: spacing.md },
  head: { gap: spacing.md },
  whole: { paddingVertical: spacing.md },
  part: { flex: 1, minWidth: 0, gap: spacing.md },
  sideBySide: { flexDirection: 'row' },
  title: { color: colors.text, fontSize: 20, lineHeight: 26, fontWeight: '800', textAlign: 'left' },
  code: { fontSize: 24, letterSpacing: 6 },
  wrapping: { flexWrap: 'wrap' },
  heading: { flexBasis: 90 },
  wholeCode: { flexBasis: 150 },
  footer: { paddingTop: spacing.md, borderTopWidth: 1, borderTopColor: colors.border },
  primary: { minWidth: 132, maxWidth: '64%' },
  countdown: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: withAlpha(colors.darkBackground, 0.85),
    pointerEvents: 'none',
  },
  seconds: { color: colors.primary, fontSize: 96, lineHeight: 112, fontWeight: '800' },
}));
