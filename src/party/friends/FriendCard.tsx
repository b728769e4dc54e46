import { useState } from 'react';
import { Pressable, Text, View } from 'react-native';
import { useProfiles } from '#/account/ProfileProvider';
import { useAllowedTitles } from '#/browse/useAllowedTitles';
import { ProgressBar } from '#/cards/ProgressBar';
import { t } from '#/i18n/messages';
import { titleInitials } from '#/library/titles/titleText';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { RoundButton } from '#/ui/form/RoundButton';
import { MoreHorizontal, UserPlus } from '#/ui/icons/icons';
import { LabelPill } from '#/ui/settingRows/LabelPill';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PillButton } from '../controls/PillButton';
import { Poster } from '../controls/Poster';
import { partyStyles } from '../controls/partyStyles';
import type { FriendActivity, HostedParty } from '../partyProtocol';
import { useWatchParty } from '../WatchPartyProvider';
import { FriendAvatar } from './FriendAvatar';
import type { FriendActions } from './friendActions';
import {
  activityKey,
  episodeLine,
  friendProgress,
  isSameName,
  lastActiveLabel,
  partyActivityOf,
} from './friendActivity';
import type { ShownFriend } from './friendsListRows';

function statusLine({ friend, isOnline, activities }: ShownFriend): string {
  if (friend.hostedParty) return t('Hosting a Watch Party');
  if (activities.length > 0) return t('Watching now');
  return isOnline ? t('Online') : lastActiveLabel(friend.lastActiveAt);
}

interface FriendCardProps {
  shown: ShownFriend;
  actions: FriendActions;
  /** `offersParty`: whether the active profile may join the friend's party. */
  onMore: (offersParty: boolean) => void;
}

export function FriendCard({ shown, actions, onMore }: FriendCardProps) {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const { friend, isOnline } = shown;
  const isKid = useProfiles((state) => state.isKidMode);
  const activities = useAllowedTitles(
    shown.activities.map((activity) => ({ ...activity, type: activity.mediaType })),
    'others',
  );
  const { username, hostedParty } = friend;
  const isInParty = useWatchParty((party) => party.isInParty);
  const isMember = useWatchParty(({ participants }) => participants.some(({ userId }) => userId === friend.userId));
  const [isExpanded, setExpanded] = useState(false);
  const partyActivity = hostedParty ? partyActivityOf(activities, hostedParty) : undefined;
  // Hides a party from a kid if the friend's activity shows that its film isn't allowed. Without such an activity, the
  // film's id is unknown here, and only the lobby can check it.
  const isForbidden = isKid && !partyActivity && !!hostedParty && !!partyActivityOf(shown.activities, hostedParty);
  const more = () => onMore(!isForbidden);
  const others = activities.filter((activity) => activity !== partyActivity);

  return (
    // The card itself is no control, since the long press is only a shortcut for the button inside.
    <Pressable testID="friend-card" tabIndex={-1} onLongPress={more} style={[shared.card, styles.card]}>
      <View style={shared.row}>
        <FriendAvatar avatar={friend.avatar} name={username} size={44}>
          <View style={[styles.dot, isOnline && styles.online]} />
        </FriendAvatar>
        <View style={shared.fill}>
          <Text numberOfLines={1} style={shared.name}>
            {username}
          </Text>
          <Text style={shared.note}>{statusLine(shown)}</Text>
        </View>
        {isMember && <LabelPill text={t('In party')} quiet />}
        {isInParty && !isMember && (
          <RoundButton
            icon={UserPlus}
            size={36}
            label={t('Invite {username}', { username })}
            onPress={() => actions.invite(friend)}
          />
        )}
        <RoundButton
          icon={MoreHorizontal}
          size={36}
          bare
          label={t('More for {username}', { username })}
          onPress={more}
        />
      </View>
      {hostedParty && !isInParty && !isForbidden && (
        <HostedPartyCard
          // `hostedParty` has no title id to check, so a kid sees its title only if the friend's activity is allowed.
          party={isKid && !partyActivity ? { ...hostedParty, title: '', poster: null } : hostedParty}
          username={username}
          activity={partyActivity}
          onJoin={() => actions.joinHosted(friend)}
        />
      )}
      {others.slice(0, isExpanded ? undefined : 1).map((activity) => (
        <ActivityCard key={activityKey(activity)} activity={activity} username={username} />
      ))}
      {others.length > 1 && (
        <PillButton
          kind="text"
          label={isExpanded ? t('Show less') : t('+{value} more profiles', { value: others.length - 1 })}
          onPress={() => setExpanded(!isExpanded)}
        />
      )}
    </Pressable>
  );
}

interface HostedPartyCardProps {
  party: HostedParty;
  username: string;
  activity: FriendActivity | undefined;
  onJoin: () => void;
}

function HostedPartyCard({ party, username, activity, onJoin }: HostedPartyCardProps) {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const progress = friendProgress(activity?.progressSeconds, activity?.durationSeconds);
  const profileName = activity?.profileName;
  return (
    <NimboPressable role="button" pressScale={0.99} onPress={onJoin} style={[shared.row, styles.hosted]}>
      {!!party.poster && <Poster of={party} width={42} />}
      <View style={[shared.fill, styles.facts]}>
        <Text style={[shared.caption, shared.accent]}>{t('WATCH PARTY · LIVE')}</Text>
        <Text numberOfLines={2} style={shared.name}>
          {party.title || t('A watch party')}
        </Text>
        <Text numberOfLines={1} style={shared.note}>
          {profileName
            ? t('{profileName} · Hosted by {username}', { profileName, username })
            : t('Hosted by {username}', { username })}
        </Text>
        {progress && <ProgressBar progress={progress.fraction * 100} height={3} />}
      </View>
      <Text style={styles.join}>{party.approvalRequired ? t('Ask|to join') : t('Join')}</Text>
    </NimboPressable>
  );
}

function ActivityCard({ activity, username }: { activity: FriendActivity; username: string }) {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const { profileName, title, watchParty } = activity;
  const episode = episodeLine(activity);
  const progress = friendProgress(activity.progressSeconds, activity.durationSeconds);
  return (
    <View style={[shared.row, styles.activity]}>
      <Poster of={activity} width={40} fallbackLabel={titleInitials(title)} />
      <View style={[shared.fill, styles.facts]}>
        {!!profileName && !isSameName(profileName, username) && <Text style={shared.note}>{profileName}</Text>}
        {watchParty && <Text style={[shared.note, shared.accent]}>{t('In a watch party')}</Text>}
        <Text numberOfLines={1} style={shared.name}>
          {title}
        </Text>
        {episode !== '' && (
          <Text numberOfLines={1} style={shared.note}>
            {episode}
          </Text>
        )}
        {progress && <ProgressBar progress={progress.fraction * 100} height={3} />}
        {progress && <Text style={shared.note}>{progress.label}</Text>}
      </View>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  card: { gap: spacing.md, cursor: 'auto' },
  dot: {
    position: 'absolute',
    end: -1,
    bottom: -1,
    width: 14,
    height: 14,
    borderWidth: 2,
    borderColor: colors.darkSurface,
    borderRadius: radius.full,
    backgroundColor: colors.textMuted,
  },
  online: { backgroundColor: colors.success },
  hosted: { padding: 10, borderRadius: radius.lg, backgroundColor: colors.primaryMuted },
  activity: { padding: 10, borderRadius: radius.lg, backgroundColor: 'rgba(255, 255, 255, 0.04)' },
  facts: { gap: 2 },
  join: {
    paddingVertical: spacing.sm,
    paddingHorizontal: 14,
    borderRadius: radius.full,
    backgroundColor: colors.primary,
    color: colors.textDark,
    fontSize: 14,
    fontWeight: '800',
  },
}));
