import { parseTime } from '#/core/values/times';
import { durationLeft, durationLong } from '#/i18n/durations';
import { t } from '#/i18n/messages';
import type { FriendActivity, HostedParty } from '../partyProtocol';

interface WatchingInfo {
  /** Updates from the socket, which override the loaded list. */
  liveActivities: FriendActivity[] | undefined;
  serverIsWatching: boolean | undefined;
  listActivities: FriendActivity[] | undefined;
  isOnline: boolean;
}

export function isFriendWatching({ liveActivities, serverIsWatching, listActivities, isOnline }: WatchingInfo) {
  if (liveActivities) return liveActivities.length > 0;
  return !!listActivities?.length && (serverIsWatching ?? isOnline);
}

export function friendProgress(progressSeconds = Number.NaN, durationSeconds = Number.NaN) {
  if (![progressSeconds, durationSeconds].every(Number.isFinite) || durationSeconds <= 0 || progressSeconds < 0)
    return null;
  const watched = Math.min(progressSeconds, durationSeconds);
  const minutesLeft = Math.ceil((durationSeconds - watched) / 60);
  const label = minutesLeft > 0 ? durationLeft(durationLong(minutesLeft)) : t('Almost done');
  return { fraction: watched / durationSeconds, label };
}

export function lastActiveLabel(lastActiveAt: string | null | undefined, now = Date.now()): string {
  const minutes = Math.floor((now - (parseTime(lastActiveAt) ?? Number.NEGATIVE_INFINITY)) / 60_000);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (minutes < 2) return t('Active just now');
  if (minutes < 60) return t('Active {minutes} min ago', { minutes });
  if (hours < 24) return t('Active {hours} h ago', { hours });
  return days <= 30 ? t('Active {days} d ago', { days }) : t('Offline');
}

export const activityKey = ({ imdbId, season, episode }: FriendActivity) =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;

/** Returns one activity per film or episode, preferably one in a party. */
export function dedupeActivities(activities: FriendActivity[]): FriendActivity[] {
  const kept = new Map<string, FriendActivity>();
  for (const activity of activities) {
    const before = kept.get(activityKey(activity));
    if (!before || (activity.watchParty && !before.watchParty)) kept.set(activityKey(activity), activity);
  }
  return [...kept.values()];
}

export const isSameName = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase();

export const partyActivityOf = (activities: readonly FriendActivity[], party: HostedParty) =>
  activities.find(
    ({ watchParty, mediaType, title }) =>
      watchParty || (mediaType === party.mediaType && isSameName(title, party.title)),
  );

export function episodeLine({ season, episode, episodeTitle }: FriendActivity): string {
  const numbers = (season == null ? '' : `S${season}`) + (episode == null ? '' : `E${episode}`);
  return [numbers, episodeTitle].filter(Boolean).join(' · ');
}
