import { type ReactNode, useEffect, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { RoundButton } from '#/ui/form/RoundButton';
import { Crown, Users, X } from '#/ui/icons/icons';
import { NimboIn } from '#/ui/motion/NimboIn';
import { spacing } from '#/ui/theme/layoutTokens';
import { useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PillButton } from '../controls/PillButton';
import { partyStyles } from '../controls/partyStyles';
import { FriendAvatar } from '../friends/FriendAvatar';
import type { PartyMember, PartySettings } from '../partyProtocol';
import { type InviteState, inviteRowLabel } from '../rules/partyInvites';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';
import { watchPartyService } from '../watchPartyService';

const keyOf = (roomCode: string | null, userId: string) => `${roomCode}|${userId}`;

/** Invites friends to this room, and keeps the state of each invite while the tab is closed. */
export function useSentInvites() {
  const party = useWatchPartyStore();
  const roomCode = useWatchParty((room) => room.roomCode);
  const { showDialog } = useDialog();
  const [states, setStates] = useState<Record<string, InviteState | undefined>>({});
  // Resets the invite when the friend joins, so that they can be invited again after leaving.
  useEffect(
    () =>
      watchPartyService.on('PARTICIPANT_JOINED', ({ userId }) =>
        setStates((before) => ({ ...before, [keyOf(roomCode, userId)]: undefined })),
      ),
    [roomCode],
  );

  async function invite(userId: string): Promise<void> {
    const { media, isHost, inviteFriend } = party.getState();
    if (!roomCode) return;
    const set = (state?: InviteState) => setStates((before) => ({ ...before, [keyOf(roomCode, userId)]: state }));
    set('sending');
    const outcome = await inviteFriend(userId, roomCode, media?.title ?? '');
    if (outcome.kind === 'sent') return set(outcome.approvalRequired && !isHost ? 'waiting' : 'sent');
    set();
    // Queued, since the response may take seconds and the user may have another dialog open by then.
    showDialog({ title: t('Could not invite'), message: outcome.message, icon: Users, isQueued: true });
  }
  return { invite, stateOf: (userId: string) => states[keyOf(roomCode, userId)] };
}

const settingLabels = (settings: PartySettings, isSeries: boolean): string[] => [
  settings.pauseMode === 'everyone' ? t('Everyone can pause') : t('Host controls pause'),
  settings.friendsOnly ? t('Friends only') : t('Anyone with the code'),
  settings.approveJoins ? t('Approve each join') : t('Open joining'),
  ...(isSeries ? [settings.autoplayNext ? t('Autoplay next') : t('No autoplay')] : []),
];

export function LobbyRoomTab({ invites }: { invites: ReturnType<typeof useSentInvites> }) {
  const shared = useThemedStyles(partyStyles);
  const party = useWatchParty();
  const isMember = (id: string) => party.participants.some(({ userId }) => userId === id);
  const invitable = party.friends
    .filter(({ userId, isOnline }) => isOnline || party.onlineFriends.has(userId))
    .sort((a, b) => Number(isMember(b.userId)) - Number(isMember(a.userId)));

  return (
    <ScrollView tabIndex={0} contentContainerStyle={shared.stack}>
      <Section
        step={1}
        title={t('Invite friends')}
        aside={invitable.length > 0 && t('{length} online', { length: invitable.length })}
      >
        {invitable.length === 0 && (
          <Text style={shared.note}>{t('No friends online right now: share the room code instead.')}</Text>
        )}
        <ScrollView style={[styles.friends, invitable.length > 5 && styles.moreFriends]}>
          {invitable.map(({ userId, username, avatar }) => {
            const state = invites.stateOf(userId);
            const label = inviteRowLabel(state, isMember(userId));
            const isDone = isMember(userId) || state !== undefined;
            return (
              <Pressable
                key={userId}
                role="button"
                disabled={isDone}
                onPress={() => invites.invite(userId)}
                style={isDone && styles.done}
              >
                <Person username={username} avatar={avatar}>
                  <Text style={[shared.name, shared.accent]}>{label}</Text>
                </Person>
              </Pressable>
            );
          })}
        </ScrollView>
      </Section>
      <Section step={2} title={t('In the room ({length})', { length: party.participants.length })}>
        {party.participants.map((member) => (
          <Member key={member.userId} member={member} />
        ))}
      </Section>
      {party.isHost && party.pendingJoinRequests.length > 0 && (
        <Section step={0} title={t('Wants to join')}>
          {party.pendingJoinRequests.map(({ userId, username, avatar }) => (
            <Person key={userId} username={username} avatar={avatar}>
              <PillButton label={t('Admit')} onPress={() => party.emitJoinDecision(userId, true)} />
              <PillButton kind="text" muted label={t('Deny')} onPress={() => party.emitJoinDecision(userId, false)} />
            </Person>
          ))}
        </Section>
      )}
      <Section step={3} title={t('Party settings')}>
        <View style={shared.wrap}>
          {settingLabels(party.settings, party.media?.type === 'series').map((label) => (
            <Text key={label} style={[shared.chip, shared.note]}>
              {label}
            </Text>
          ))}
        </View>
      </Section>
    </ScrollView>
  );
}

function Member({ member: { userId, username, avatar, isHost, present = true } }: { member: PartyMember }) {
  const shared = useThemedStyles(partyStyles);
  const { primary, success, error } = useThemeColors();
  const { showDialog } = useDialog();
  const party = useWatchParty();
  const isReady = present && party.readyUserIds.includes(userId);
  const question = {
    title: t('Remove {username}?', { username }),
    message: t('They leave the room straight away. They can be invited back, or join again with the room code.'),
    icon: Users,
  };
  const askToRemove = () => showDialog(confirmation(question, t('Remove'), () => party.emitKick(userId)));
  return (
    <Person username={username} avatar={avatar}>
      {isHost ? (
        <View style={shared.line}>
          <Crown size={14} color={primary} />
          <Text style={[shared.note, shared.accent]}>{t('host')}</Text>
        </View>
      ) : (
        <Text style={[shared.note, isReady && { color: success }]}>
          {present ? (isReady ? t('ready') : t('picking…')) : t('away')}
        </Text>
      )}
      {party.isHost && !isHost && (
        <RoundButton
          icon={X}
          color={error}
          size={30}
          label={t('Remove {username}', { username })}
          onPress={askToRemove}
        />
      )}
    </Person>
  );
}

function Person({ username, avatar, children }: { username: string; avatar: unknown; children: ReactNode }) {
  const shared = useThemedStyles(partyStyles);
  return (
    <View style={[shared.row, styles.person]}>
      <FriendAvatar avatar={avatar} name={username} size={30} />
      <Text numberOfLines={1} style={[shared.name, shared.fill]}>
        {username}
      </Text>
      {children}
    </View>
  );
}

interface SectionProps {
  step: number;
  title: string;
  aside?: string | false;
  children: ReactNode;
}

function Section({ step, title, aside, children }: SectionProps) {
  const shared = useThemedStyles(partyStyles);
  return (
    <NimboIn index={step} style={shared.card}>
      <View style={[shared.line, styles.heading]}>
        <Text role="heading" aria-level={2} style={[shared.caption, shared.fill]}>
          {title}
        </Text>
        {!!aside && <Text style={shared.note}>{aside}</Text>}
      </View>
      {children}
    </NimboIn>
  );
}

const styles = StyleSheet.create({
  heading: { marginBottom: spacing.sm },
  friends: { maxHeight: 220 },
  /** Cuts the fifth row in half, to show that the list scrolls. */
  moreFriends: { maxHeight: 198 },
  person: { minHeight: 44 },
  done: { opacity: 0.55 },
});
