import { expect, test, vi } from 'vitest';
import type { Friend } from '../partyProtocol';
import { withFriends, withOffline } from '../state/friendsState';
import { createFriendActions } from './friendActions';
import { dedupeActivities, friendProgress, lastActiveLabel } from './friendActivity';
import { friendsListRows } from './friendsListRows';
import { createFriendsStore, type FriendsLists, type FriendsServices } from './friendsStore';

vi.mock('#/ui/icons/icons', () => ({ AlertTriangle: null, Check: null, ShieldOff: null, Trash2: null }));

const film = { imdbId: 'tt1', mediaType: 'movie', title: 'A film' };
const friend = (userId: string, more: Partial<Friend> = {}): Friend => ({
  userId,
  username: userId,
  friendshipId: userId,
  isOnline: true,
  activities: [],
  ...more,
});
const LOADED: FriendsLists = {
  code: null,
  sent: [],
  blocked: [],
  friendsLoaded: true,
  sentLoaded: false,
  loadError: null,
};
const partyWith = (friends: Friend[]) => ({
  ...withFriends(friends, []),
  pendingInvites: [],
  isInParty: false,
  recentParty: null,
});
const keys = (...info: Parameters<typeof friendsListRows>) =>
  friendsListRows(...info).map((row) => (row.kind === 'header' ? row.label : row.key));

test('a watching friend is listed separately, counts among all friends, and moves back when offline', () => {
  const party = partyWith([friend('ann'), friend('ben', { activities: [film], isWatching: true })]);
  const sent = [{ friendshipId: 'x', toUserId: 'ann', toUsername: 'ann', createdAt: '' }];
  expect(keys(party, { ...LOADED, sent })).toEqual(['Watching now', 'f-ben', 'All friends (2)', 'f-ann']);
  const left = withOffline(party, 'ben', 5000);
  expect(keys({ ...party, ...left }, LOADED)).toEqual(['All friends (2)', 'f-ann', 'f-ben']);
  expect(lastActiveLabel(left.friends[1]?.lastActiveAt, 6000)).toBe('Active just now');
});

test('"No friends" shows only after the friends have loaded', () => {
  expect(keys(partyWith([]), { ...LOADED, friendsLoaded: false })).toEqual([]);
  expect(keys(partyWith([]), { ...LOADED, loadError: 'No connection' })).toEqual(['Friends']);
  expect(keys(partyWith([]), LOADED)).toEqual(['Friends', 'friends-empty']);
});

test('a load error is cleared once the friends have loaded', async () => {
  const offline = { error: { network: true } };
  const services = {
    userId: 'u',
    api: { get: () => Promise.reject(new Error()) },
    party: { getState: () => ({ loadFriends: async () => offline }) },
  } as unknown as FriendsServices;
  const { store, reload, onFriendsReloaded } = createFriendsStore(services);
  await reload();
  expect(store.getState().loadError).toContain('No connection');
  onFriendsReloaded();
  expect(store.getState().loadError).toBeNull();
});

test('a recent party is offered for two hours, unless its host’s card offers it', () => {
  const recentParty = { code: 'ABCDEF', media: null, leftAt: 0, ended: false };
  const hostedParty = { code: 'ABCDEF', title: 'A film', poster: null, mediaType: 'movie', approvalRequired: false };
  expect(keys({ ...partyWith([]), recentParty }, LOADED, 7_199_999)).toContain('rp-ABCDEF');
  expect(keys({ ...partyWith([]), recentParty }, LOADED, 7_200_000)).not.toContain('rp-ABCDEF');
  expect(keys({ ...partyWith([friend('ann', { hostedParty })]), recentParty }, LOADED, 1)).not.toContain('rp-ABCDEF');
});

test.each([
  [-5, 'Active just now'],
  [2, 'Active 2 min ago'],
  [60, 'Active 1 h ago'],
  [30 * 1440, 'Active 30 d ago'],
  [31 * 1440, 'Offline'],
])('last seen %i minutes ago: %s', (minutes, label) => {
  expect(lastActiveLabel(new Date(0).toISOString(), minutes * 60_000)).toBe(label);
});

test('progress, and one activity for each title', () => {
  expect([friendProgress(0, 5400)?.label, friendProgress(4000, 3600), friendProgress(10, 0), friendProgress()]).toEqual(
    ['1 h 30 min left', { fraction: 1, label: 'Almost done' }, null, null],
  );
  const [inParty, other] = [
    { ...film, watchParty: true },
    { ...film, imdbId: 'tt2' },
  ];
  expect(dedupeActivities([film, other, inParty, film])).toEqual([inParty, other]);
});

const noParty = { serverError: 'Room not found' };
test.each([
  ['a party', null, null, ['lobby']],
  ['a user', noParty, null, ['DAVE22', 'Request sent']],
  ['neither', noParty, 404, ['DAVE22', "Couldn't join"]],
  ['a friend already', noParty, 409, ['DAVE22', 'Failed']],
  ['asked without a network', { network: true }, null, ["Couldn't join"]],
])('six characters that are %s', async (_name, joinError, status, expected) => {
  const happened: string[] = [];
  const services = {
    party: { getState: () => ({ joinRoom: () => (joinError ? Promise.reject(joinError) : Promise.resolve({})) }) },
    api: {
      async post(_path: string, { username }: { username: string }) {
        happened.push(username);
        if (status) throw { response: { status } };
      },
    },
    showDialog: ({ title }: { title: string }) => happened.push(title),
    openLobby: () => happened.push('lobby'),
  } as unknown as FriendsServices;
  await createFriendActions(services, async () => {}).add(' DAVE22 ');
  expect(happened).toEqual(expected);
});

test('a name that looks like a friend code is found if nobody has that code', async () => {
  const post = vi.fn(async (_path: string, { friendCode }: { friendCode?: string }) => {
    if (friendCode) throw { response: { status: 404 } };
  });
  const party = { getState: () => ({ friends: [] }) };
  const services = { party, api: { post }, showDialog() {} } as unknown as FriendsServices;
  expect(await createFriendActions(services, async () => {}).add(' samantha ')).toBe(true);
  expect(post.mock.calls.map(([, body]) => body)).toEqual([{ friendCode: 'SAMANTHA' }, { username: 'samantha' }]);
});

test.each([
  ['that is over disappears', () => Promise.reject(noParty), ["Couldn't rejoin", 'cleared']],
  ['stays when there is no network', () => Promise.reject({ network: true }), ["Couldn't rejoin"]],
  ['stays when the user keeps to another party', async () => null, []],
])('the offer to rejoin a party %s', async (_name, joinRoom, expected) => {
  const happened: string[] = [];
  const room = { joinRoom, isInParty: false, clearRecentParty: () => happened.push('cleared') };
  const services = {
    party: { getState: () => room },
    showDialog: ({ title }: { title: string }) => happened.push(title),
    openLobby: () => happened.push('lobby'),
  } as unknown as FriendsServices;
  await createFriendActions(services, async () => {}).rejoin('ABCDEF');
  expect(happened.sort()).toEqual(expected);
});
