import type { FriendActivity } from '../../src/party/partyProtocol';
import type { Connection, Emit, UserDirectory } from './partyTypes';

/** Which users are online, and what their devices play. Only friends receive this. */
export function createPresence(users: UserDirectory) {
  const online = new Map<string, Map<Connection, FriendActivity | null>>();
  /**
   * The activities last sent to a user's friends. Unchanged ones aren't sent again. Otherwise, a user who hides their
   * activities would reveal them: friends would get an empty list at the start of each film.
   */
  const sent = new Map<string, string>();

  const isOnline = (userId: string) => online.has(userId);
  const to =
    (...userIds: string[]): Emit =>
    (event, ...payload) => {
      for (const id of userIds) for (const { emit } of online.get(id)?.keys() ?? []) emit(event, ...payload);
    };
  const friendsOf = (userId: string) => to(...users.friendsOf(userId));

  const activitiesOf = (userId: string): FriendActivity[] =>
    [...(online.get(userId)?.values() ?? [])].flatMap((activity) =>
      activity && users.showsActivity(userId, activity.profileId)
        ? { ...activity, ...users.progressOf(userId, activity) }
        : [],
    );

  function emitActivities(userId: string): void {
    const activities = activitiesOf(userId);
    const text = JSON.stringify(activities);
    if (text === (sent.get(userId) ?? '[]')) return;
    sent.set(userId, text);
    friendsOf(userId)('friend:activity_update', { userId, activities });
  }

  return {
    to,
    friendsOf,
    isOnline,
    activitiesOf,
    emitActivities,

    arrive(connection: Connection): void {
      const { userId, emit } = connection;
      if (!isOnline(userId)) friendsOf(userId)('friend:online', { userId });
      online.set(userId, (online.get(userId) ?? new Map()).set(connection, null));
      emit('friend:presence', { online: users.friendsOf(userId).filter(isOnline) });
    },

    setActivity(connection: Connection, activity: FriendActivity | null): void {
      online.get(connection.userId)?.set(connection, activity);
      emitActivities(connection.userId);
    },

    depart(connection: Connection): void {
      const { userId } = connection;
      online.get(userId)?.delete(connection);
      if (online.get(userId)?.size) {
        emitActivities(userId);
        return;
      }
      online.delete(userId);
      sent.delete(userId);
      friendsOf(userId)('friend:offline', { userId });
    },
  };
}
