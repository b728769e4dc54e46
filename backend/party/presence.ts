import type { FriendActivity } from '../../src/party/partyProtocol';
import type { Connection, People, Tell } from './partyTypes';

/** Who is online, and what each of their devices plays. Only friends hear of it. */
export function createPresence(people: People) {
  const online = new Map<string, Map<Connection, FriendActivity | null>>();
  /**
   * What the friends were told last. The same is not told twice: each film that a user starts while their activity is
   * hidden would else send the friends one more empty list, and so tell them that the user is watching.
   */
  const told = new Map<string, string>();

  const isOnline = (userId: string) => online.has(userId);
  const to =
    (...userIds: string[]): Tell =>
    (event, ...payload) => {
      for (const id of userIds) for (const { tell } of online.get(id)?.keys() ?? []) tell(event, ...payload);
    };
  const friendsOf = (userId: string) => to(...people.friendsOf(userId));

  const activitiesOf = (userId: string): FriendActivity[] =>
    [...(online.get(userId)?.values() ?? [])].flatMap((activity) =>
      activity && people.showsActivity(userId, activity.profileId)
        ? { ...activity, ...people.progressOf(userId, activity) }
        : [],
    );

  function tellActivities(userId: string): void {
    const activities = activitiesOf(userId);
    const text = JSON.stringify(activities);
    if (text === (told.get(userId) ?? '[]')) return;
    told.set(userId, text);
    friendsOf(userId)('friend:activity_update', { userId, activities });
  }

  return {
    to,
    friendsOf,
    isOnline,
    activitiesOf,
    tellActivities,

    arrive(connection: Connection): void {
      const { userId, tell } = connection;
      if (!isOnline(userId)) friendsOf(userId)('friend:online', { userId });
      online.set(userId, (online.get(userId) ?? new Map()).set(connection, null));
      tell('friend:presence', { online: people.friendsOf(userId).filter(isOnline) });
    },

    setActivity(connection: Connection, activity: FriendActivity | null): void {
      online.get(connection.userId)?.set(connection, activity);
      tellActivities(connection.userId);
    },

    depart(connection: Connection): void {
      const { userId } = connection;
      online.get(userId)?.delete(connection);
      if (online.get(userId)?.size) {
        tellActivities(userId);
        return;
      }
      online.delete(userId);
      told.delete(userId);
      friendsOf(userId)('friend:offline', { userId });
    },
  };
}
