import { beforeEach, expect, test, vi } from 'vitest';
import { metahubPosterUrl } from '#/cards/artwork/imageAddresses';
import { createSimulatedParty } from '../../tests/simulation/simulatedParty';
import { unreadCount } from './state/partyChat';

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}));

const SAVED = 'Your place in what you were watching is saved.';
const HASH = 'a'.repeat(40);
const FILM = { imdbId: 'tt2', type: 'movie', title: 'Other' };

async function lobby(...given: Parameters<ReturnType<typeof createSimulatedParty>['lobby']>) {
  const world = createSimulatedParty();
  return { ...world, ...(await world.lobby(...given)) };
}

test('a message or reaction shows at once and only once, even if sent offline', async () => {
  const { pass, host, guest } = await lobby();
  const said = ({ state }: typeof host) =>
    state().chatMessages.flatMap(({ kind, text }) => (kind === 'system' ? [] : text));
  guest.state().emitReaction('🔥');
  guest.state().sendChat(' hi ');
  guest.state().sendChat('hi');
  guest.state().sendChat('  ');
  expect(said(guest)).toEqual(['🔥', 'hi', 'hi']);
  await pass(1000);
  for (const member of [host, guest]) {
    expect(said(member)).toEqual(['🔥', 'hi', 'hi']);
    expect(member.state().reactions).toHaveLength(1);
  }
  guest.setNetwork(false);
  guest.state().sendChat('later');
  guest.setNetwork(true);
  await pass(5000);
  expect(said(host).at(-1)).toBe('later');
  expect(said(guest)).toEqual(['hi', 'hi', 'later']);
  expect(host.state().reactions).toEqual([]);
});

test('read messages stay read after an own message, a reaction or a lost connection', async () => {
  const { pass, host, guest } = await lobby();
  const unread = () => unreadCount(guest.state().chatMessages, guest.state().readIds, 'ben');
  host.state().sendChat('hi');
  await pass(1000);
  expect(unread()).toBe(1);
  guest.state().sendChat('hello');
  guest.state().markChatRead();
  await pass(1000);
  expect(unread()).toBe(0);
  host.state().emitReaction('🔥');
  await pass(1000);
  guest.state().markChatRead();
  guest.setNetwork(false);
  host.state().sendChat('there?');
  guest.setNetwork(true);
  await pass(5000);
  expect(unread()).toBe(1);
});

type Lobby = Awaited<ReturnType<typeof lobby>>;

test.each<[string, (party: Lobby) => void, string, boolean]>([
  [
    'the host leaves',
    ({ host }) => host.state().leaveRoom(),
    `Watch party ended: The host ended the watch party. ${SAVED}`,
    false,
  ],
  [
    'the host signs out',
    ({ host }) => host.signIn('zoe'),
    `Watch party ended: The host ended the watch party. ${SAVED}`,
    false,
  ],
  [
    'the backend restarts',
    (party) => party.restartBackend(),
    `Watch party ended: This party is no longer running. ${SAVED}`,
    true,
  ],
  [
    'nothing is heard',
    ({ guest }) => guest.setNetwork(false),
    `Watch party ended: The party stopped responding. ${SAVED}`,
    true,
  ],
  [
    'the guest is removed',
    ({ host }) => host.state().emitKick('ben'),
    `Removed from the party: The host removed you from the watch party. ${SAVED}`,
    false,
  ],
])('a quiet party lasts until %s', async (_, happen, sent, keepsCard) => {
  const party = await lobby();
  const { pass, guest } = party;
  await pass(600_000);
  expect(guest.state().isInParty).toBe(true);
  happen(party);
  await pass(81_000);
  expect(guest.shown).toEqual([sent]);
  expect(guest.state()).toMatchObject({ isInParty: false, participants: [], connectionLost: false });
  expect(guest.state().recentParty !== null).toBe(keepsCard);
});

test('guests wait ten minutes for an offline host, who can return on a new page; an empty room is kept for one', async () => {
  const { pass, arrive, answered, host, guest, code } = await lobby();
  host.setNetwork(false);
  await pass(590_000);
  const back = arrive('anna');
  await pass(3000);
  expect(back.state().pendingInvites).toMatchObject([{ roomCode: code, fromUsername: '' }]);
  await answered(back.state().acceptInvite(code));
  expect([back.state().isHost, guest.state().hostConnected, guest.shown]).toEqual([true, true, []]);

  back.setNetwork(false);
  await pass(601_000);
  expect(guest.shown).toEqual([`Watch party ended: The host lost the connection. ${SAVED}`]);

  const next = (await answered(guest.state().createRoom(FILM)))!;
  guest.setNetwork(false);
  await pass(61_000);
  await expect(answered(arrive('cleo').state().joinRoom(next))).rejects.toThrow('Room not found');
});

test('a page that reconnects to its party gets no invite to it', async () => {
  const { pass, host, guest } = await lobby();
  for (const { setNetwork } of [host, guest]) {
    setNetwork(false);
    await pass(3000);
    setNetwork(true);
    await pass(5000);
  }
  expect([host, guest].map(({ state }) => state().pendingInvites)).toEqual([[], []]);
});

test('a device that has slept in the lobby is still in the party', async () => {
  const { pass, sleep, guest } = await lobby();
  sleep(600_000);
  await pass(5000);
  expect([guest.shown, guest.state().isInParty]).toEqual([[], true]);
});

test.each(['film', 'elsewhere'] as const)('with the player open, a party that ends waits there: %s', async (screen) => {
  const { pass, host, guest } = await lobby();
  guest.state().setScreen(screen);
  guest.state().setPlayerHandlesNotices(true);
  host.state().leaveRoom();
  await pass(1000);
  expect([guest.shown, guest.state().partyEndedNotice]).toMatchObject([[], { title: 'Watch party ended', screen }]);
  guest.state().setPlayerHandlesNotices(false);
  expect([guest.shown.length, guest.state().partyEndedNotice]).toEqual([1, null]);
});

test('joining the next party from a film drops the notice that the last one ended', async () => {
  const { pass, answered, host, guest } = await lobby();
  guest.state().setScreen('film');
  guest.state().setPlayerHandlesNotices(true);
  host.state().leaveRoom();
  await pass(1000);
  const next = (await answered(host.state().createRoom(FILM)))!;
  await answered(guest.state().joinRoom(next));
  guest.state().setPlayerHandlesNotices(false);
  expect([guest.shown, guest.state().screen]).toEqual([[], 'lobby']);
});

test('a host who closes the film or its sources is asked, and a guest is not', async () => {
  const { host, guest } = await lobby();
  for (const { state } of [host, guest]) {
    state().setScreen('film');
    state().setScreen('elsewhere');
  }
  expect([host.shown, guest.shown]).toEqual([['End the watch party?'], []]);
});

test('a repeated start notifies absent members again, a seek does not, and members must get ready again', async () => {
  const { pass, arrive, answered, host, guest, code } = await lobby();
  const cleo = arrive('cleo');
  await answered(cleo.state().joinRoom(code));
  for (const { state } of [guest, cleo]) state().emitReady(true);
  cleo.state().setScreen('elsewhere');
  await pass(1000);
  expect(host.state().readyUserIds).toEqual(['ben', 'cleo']);

  host.state().emitStartAt(0);
  await pass(1000);
  host.state().emitSeek(60);
  await pass(1000);
  expect([host.state().readyUserIds, cleo.shown]).toEqual([[], ['starting: Film']]);
  cleo.setNetwork(false);
  host.state().emitStartAt(0);
  cleo.setNetwork(true);
  await pass(5000);
  expect(cleo.shown).toEqual(['starting: Film', 'no longer starting', 'starting: Film']);
  guest.openPlayer();
  await pass(5000);
  expect(host.state().readyUserIds).toEqual(['ben']);
});

test('the next user of a device sees nothing of the previous one', async () => {
  const { pass, answered, host, guest, code } = await lobby([], { friendsOnly: false });
  guest.state().broadcastActivity({ imdbId: 'tt2', mediaType: 'movie', title: 'Other' });
  guest.setNetwork(false);
  guest.state().sendChat('unsent');
  guest.signIn('zoe');
  guest.setNetwork(true);
  expect(guest.state()).toMatchObject({ isInParty: false, recentParty: null, chatMessages: [] });
  await answered(guest.state().joinRoom(code));
  guest.state().sendChat('hello');
  await pass(1000);
  const chat = host.state().chatMessages.filter(({ kind }) => kind === 'chat');
  expect(chat).toMatchObject([{ username: 'zoe', text: 'hello' }]);
  expect(host.state().friendActivities.get('zoe')).toBeUndefined();
});

test.each<[string, (party: Lobby) => void, string[], boolean]>([
  ['admitted', ({ host }) => host.state().emitJoinDecision('ben', true), ['lobby'], true],
  [
    'refused',
    ({ host }) => host.state().emitJoinDecision('ben', false),
    ['Not admitted: The host did not let you into the party.'],
    false,
  ],
  ['unanswered', () => {}, ["Not admitted: The host didn't respond to your request"], false],
  ['left at the door', ({ host }) => host.state().leaveRoom(), ['Not admitted: That party has ended'], false],
  ['withdrawn', ({ guest }) => guest.state().cancelPendingJoin(), [], false],
  [
    'withdrawn just as the host admits them',
    ({ host, guest }) => {
      host.state().emitJoinDecision('ben', true);
      guest.state().cancelPendingJoin();
    },
    [],
    false,
  ],
  [
    'answered by an invite',
    async ({ host, guest, code }) => {
      await host.state().inviteFriend('ben', code, 'Film');
      await guest.state().acceptInvite(code);
    },
    ['lobby'],
    true,
  ],
])('a request to join that is %s', async (_, happen, shown, isInParty) => {
  const party = await lobby([], { approveJoins: true });
  const { pass, host, guest } = party;
  expect(host.state().pendingJoinRequests).toMatchObject([{ userId: 'ben' }]);
  expect(guest.state().pendingJoinCode).toBe(party.code);
  happen(party);
  await pass(70_000);
  expect([guest.shown, guest.state().isInParty, host.state().pendingJoinRequests]).toEqual([shown, isInParty, []]);
  expect(guest.state().pendingJoinCode).toBeNull();
  expect(host.state().participants.some(({ userId }) => userId === 'ben')).toBe(isInParty);
});

test('whoever accepts a guest’s invite reads that the host must admit them, until the host does', async () => {
  const { pass, arrive, answered, host, guest, code } = await lobby([], { approveJoins: true });
  host.state().emitJoinDecision('ben', true);
  const cleo = arrive('cleo');
  await pass(3000);
  await answered(guest.state().inviteFriend('cleo', code, 'Film'));
  await answered(cleo.state().acceptInvite(code));
  expect(cleo.shown).toEqual(['Asked to join: Waiting for the host to let you in.']);
  host.state().emitJoinDecision('cleo', true);
  await pass(1000);
  expect(cleo.shown.slice(1)).toEqual(['closed: Asked to join', 'lobby']);
});

test('a request to join survives a wrong code and any number of lost connections', async () => {
  const { pass, answered, host, guest } = await lobby([], { approveJoins: true });
  await expect(answered(guest.state().joinRoom('ROBERT'))).rejects.toThrow('Room not found');
  for (let drop = 0; drop < 6; drop++) {
    guest.setNetwork(false);
    await pass(1000);
    guest.setNetwork(true);
    await pass(5000);
  }
  expect([guest.shown, host.state().pendingJoinRequests]).toMatchObject([[], [{ userId: 'ben' }]]);
});

test('a refused guest can ask again, but only a few times', async () => {
  const { pass, answered, host, guest, code } = await lobby([], { approveJoins: true });
  for (let round = 0; round < 3; round++) {
    if (round > 0) await answered(guest.state().joinRoom(code));
    expect(host.state().pendingJoinRequests).toHaveLength(1);
    host.state().emitJoinDecision('ben', false);
    await pass(1000);
  }
  await expect(answered(guest.state().joinRoom(code))).rejects.toThrow('Too many requests');
  expect(host.state().pendingJoinRequests).toEqual([]);

  await pass(180_000);
  await answered(guest.state().joinRoom(code));
  host.state().emitJoinDecision('ben', true);
  await pass(1000);
  expect(guest.state().isInParty).toBe(true);
});

test('a request to join survives a short loss of the connection', async () => {
  const { pass, host, guest } = await lobby([], { approveJoins: true });
  guest.setNetwork(false);
  guest.setNetwork(true);
  await pass(5000);
  expect(host.state().pendingJoinRequests).toMatchObject([{ userId: 'ben' }]);
  host.state().emitJoinDecision('ben', true);
  await pass(2000);
  expect([guest.shown, guest.state().isInParty]).toEqual([['lobby'], true]);
});

test('a request that was withdrawn while the host was offline is gone when they reconnect', async () => {
  const { pass, host, guest } = await lobby([], { approveJoins: true });
  host.setNetwork(false);
  guest.state().cancelPendingJoin();
  host.setNetwork(true);
  await pass(5000);
  expect(host.state()).toMatchObject({ connectionLost: false, pendingJoinRequests: [] });
});

test('an invite that is accepted offline stays, with an error message', async () => {
  const { pass, arrive, answered, restartBackend, host, code } = await lobby();
  const cleo = arrive('cleo');
  await pass(3000);
  await answered(host.state().inviteFriend('cleo', code, 'Film'));
  cleo.setNetwork(false);
  const accepted = cleo.state().acceptInvite(code);
  await pass(9000);
  await accepted;
  expect([cleo.state().pendingInvites.length, cleo.shown]).toEqual([1, [expect.stringContaining('No connection')]]);

  restartBackend();
  cleo.setNetwork(true);
  await pass(5000);
  await expect(answered(cleo.state().joinRoom(code))).rejects.toThrow('Room not found');
  expect(cleo.state().pendingInvites).toEqual([]);
});

test('parallel joins of a room share one request, and a failure has a message', async () => {
  const { pass, answered, guest } = await lobby();
  const join = guest.state().joinRoom('zzzzzz');
  expect(guest.state().joinRoom('ZZZZZZ')).toBe(join);
  await expect(answered(join)).rejects.toMatchObject({ serverError: 'Room not found or expired' });
  expect(guest.state().isInParty).toBe(true);
  guest.setNetwork(false);
  const unheard = expect(guest.state().joinRoom('ZZZZZZ')).rejects.toMatchObject({ network: true });
  await pass(8000);
  await unheard;
});

test('an invite arrives once, is replaced if the film has changed, and disappears with its party; an offline friend has no activity', async () => {
  const { pass, arrive, answered, host, code } = await lobby();
  const cleo = arrive('cleo');
  host.state().broadcastActivity({ imdbId: 'tt1', mediaType: 'movie', title: 'Film' });
  const invite = async () => {
    expect(await answered(host.state().inviteFriend('cleo', code, 'Film'))).toMatchObject({ kind: 'sent' });
    return cleo.state().pendingInvites;
  };
  const first = await invite();
  expect(first).toMatchObject([{ roomCode: code, fromUsername: 'anna', season: null }]);
  expect(await invite(), 'the card is not rendered again').toBe(first);
  host.state().emitMediaChange(FILM, 0);
  expect(await invite()).toMatchObject([{ roomCode: code, mediaTitle: FILM.title }]);
  expect(cleo.state().friendActivities.get('anna')).toHaveLength(1);
  host.setNetwork(false);
  await pass(601_000);
  const { pendingInvites, onlineFriends, friendActivities } = cleo.state();
  expect([pendingInvites, [...onlineFriends], friendActivities.get('anna')]).toEqual([[], ['ben'], []]);
});

test('an invite to a party that ends while the friend is offline is gone when they reconnect', async () => {
  const { pass, arrive, answered, host, code } = await lobby();
  const [phone, tablet] = [arrive('cleo'), arrive('cleo')];
  await answered(host.state().inviteFriend('cleo', code, 'Film'));
  phone.setNetwork(false);
  host.state().leaveRoom();
  await pass(1000);
  expect([phone, tablet].map(({ state }) => state().pendingInvites.length)).toEqual([1, 0]);
  phone.setNetwork(true);
  await pass(5000);
  expect(phone.state().pendingInvites).toEqual([]);
});

test('an invite that is accepted on one device disappears from the others, and an invite to return stays', async () => {
  const { pass, arrive, answered, host, code } = await lobby();
  const [phone, tablet, laptop] = [arrive('cleo'), arrive('cleo'), arrive('cleo')];
  const invites = () => [phone, tablet, laptop].map(({ state }) => state().pendingInvites.length);
  await answered(host.state().inviteFriend('cleo', code, 'Film'));
  expect(invites()).toEqual([1, 1, 1]);
  laptop.setNetwork(false);
  await answered(phone.state().acceptInvite(code));
  expect(invites()).toEqual([0, 0, 1]);
  laptop.setNetwork(true);
  await pass(5000);
  expect(invites()).toEqual([0, 0, 0]);

  phone.setNetwork(false);
  const reloaded = arrive('cleo');
  // The seat is given up after a minute.
  await pass(70_000);
  reloaded.setNetwork(false);
  reloaded.setNetwork(true);
  await pass(5000);
  expect(host.state().participants).toHaveLength(2);
  expect(reloaded.state().pendingInvites).toMatchObject([{ roomCode: code, fromUsername: '' }]);
});

test('a party can start with any episode, and guests follow the host to any other', async () => {
  const { pass, arrive, answered } = createSimulatedParty();
  const [host, guest] = [arrive('anna'), arrive('ben')];
  await pass(3000);
  const special = (episode: number) => ({ ...FILM, type: 'series', season: 0, episode });
  await answered(guest.state().joinRoom((await answered(host.state().createRoom(special(1.5))))!));
  host.state().emitMediaChange(special(2.5), 0);
  await pass(1000);
  expect(guest.state().media).toMatchObject({ season: 0, episode: 2.5 });
  const players = [host.openPlayer(), guest.openPlayer()];
  await pass(10_000);
  for (const { film } of players) expect(film.position).toBeGreaterThan(3);
});

test("info about the host's file is merged, survives a lost connection, and is dropped with the file", async () => {
  const { pass, host, guest } = await lobby();
  host.state().emitSourceUpdate({});
  await pass(1000);
  expect(guest.state().hostSource).toMatchObject({ matchable: false });
  host.state().emitSourceUpdate({ infoHash: HASH, tags: '4K' });
  host.setNetwork(false);
  host.state().emitHostDuration(5400.4);
  host.state().emitSourceUpdate({ infoHash: HASH });
  host.setNetwork(true);
  await pass(3000);
  expect(guest.state().hostSource).toMatchObject({ tags: '4K', durationSec: 5400, matchable: true });
  host.state().emitSourceUpdate({ infoHash: HASH, fileIdx: 2 });
  await pass(1000);
  expect(guest.state().hostSource).toMatchObject({ tags: null, durationSec: null, matchable: true });
});

test('a guest who is removed while away does not get the seat back by reconnecting', async () => {
  const { pass, answered, host, guest, code } = await lobby();
  guest.setNetwork(false);
  host.state().emitKick('ben');
  await pass(2000);
  guest.setNetwork(true);
  await pass(5000);
  expect(guest.shown).toEqual([expect.stringMatching(/^Removed from the party/)]);
  expect(host.state().participants).toHaveLength(1);
  await answered(guest.state().joinRoom(code));
  expect(host.state().participants).toHaveLength(2);
});

test('members see who is away: in another film, without a source, offline, or not yet back in the room', async () => {
  const { pass, answered, host, guest, code } = await lobby();
  const isThere = () => host.state().participants.find(({ userId }) => userId === 'ben')?.present;
  guest.state().setScreen('elsewhere');
  await pass(1000);
  expect(isThere()).toBe(false);
  await answered(guest.state().joinRoom(code));
  expect([guest.state().screen, isThere()]).toEqual(['lobby', true]);

  guest.setNetwork(false);
  await pass(1000);
  expect(isThere()).toBe(false);
  guest.state().setScreen('elsewhere');
  guest.setNetwork(true);
  await pass(5000);
  expect([guest.state().connectionLost, isThere()]).toEqual([false, false]);

  guest.state().setScreen('film');
  guest.state().emitPresent(false);
  guest.setNetwork(false);
  await pass(1000);
  guest.setNetwork(true);
  await pass(5000);
  expect([guest.state().connectionLost, isThere()]).toEqual([false, false]);
  guest.state().setScreen('lobby');
  await pass(1000);
  expect(isThere()).toBe(true);
});

test('starting or joining a party on a second device ends the one on the first only if the user agrees', async () => {
  const { pass, arrive, answered, host, guest, code } = await lobby();
  const cleo = arrive('cleo');
  const tablets = [arrive('anna'), arrive('ben')];
  await pass(3000);
  const other = (await answered(cleo.state().createRoom(FILM)))!;
  for (const tablet of tablets) {
    const { createRoom, joinRoom, acceptInvite } = tablet.state();
    await answered(cleo.state().inviteFriend(tablet === tablets[0] ? 'anna' : 'ben', other, 'Other'));
    expect(await answered(createRoom(FILM))).toBeNull();
    expect(await answered(joinRoom(other))).toBeNull();
    await answered(acceptInvite(other));
    expect(tablet.shown).toEqual(Array(3).fill('in another party'));
    expect(tablet.state().pendingInvites).toHaveLength(1);
    // On a kid's profile, the app refuses without asking the user, and the calls fail.
    tablet.choose('refused');
    await expect(answered(createRoom(FILM))).rejects.toMatchObject({ response: { status: 409 } });
    await expect(answered(joinRoom(other))).rejects.toThrow('in a watch party on another device');
  }
  expect([host, guest].map(({ state, shown }) => [state().roomCode, shown])).toEqual([
    [code, []],
    [code, []],
  ]);

  tablets[1]!.choose('continueHere');
  await answered(tablets[1]!.state().joinRoom(other));
  expect(guest.shown).toEqual([expect.stringContaining('You joined another party.')]);
  expect([host, cleo].map(({ state }) => state().participants.length)).toEqual([1, 2]);
});

test('another device can take over a dead device’s party, and keeps it when that device returns', async () => {
  const { pass, arrive, answered, guest, host, code } = await lobby();
  const tablet = arrive('ben');
  await pass(3000);
  guest.setNetwork(false);
  await answered(tablet.state().joinRoom(code));
  guest.setNetwork(true);
  await pass(5000);
  expect([tablet, guest, host].map(({ state }) => state().isInParty)).toEqual([true, false, true]);
  expect([tablet.shown, guest.shown]).toEqual([
    [],
    [expect.stringMatching(/^You left the watch party: .*another device/)],
  ]);
  // The user can still go back to the party.
  expect(guest.state().recentParty).toMatchObject({ code, ended: false });
});

test('no other device ends the party without asking after a short loss of the host’s connection', async () => {
  const { pass, arrive, answered, host, guest } = await lobby();
  const tablet = arrive('anna');
  await pass(3000);
  host.setNetwork(false);
  expect(await answered(tablet.state().createRoom(FILM))).toBeNull();
  host.setNetwork(true);
  await pass(5000);
  expect([host, guest].map(({ state, shown }) => [state().isInParty, shown])).toEqual(Array(2).fill([true, []]));
});

test('a host who has company is asked before they join another party', async () => {
  const { pass, arrive, answered, host, guest } = await lobby();
  const cleo = arrive('cleo');
  await pass(3000);
  const other = (await answered(cleo.state().createRoom(FILM)))!;
  expect(await answered(host.state().joinRoom(other))).toBeNull();
  expect([host.shown, guest.state().isInParty]).toEqual([['in another party'], true]);
  host.choose('continueHere');
  await answered(host.state().joinRoom(other));
  expect([host.state().roomCode, guest.state().isInParty]).toEqual([other, false]);
});

test('friends see the activity of the newest screen, even if the previous one closes later', async () => {
  const { pass, host, guest } = await lobby();
  const activity = { imdbId: 'tt1', mediaType: 'movie', title: 'Film' };
  const closePlayer = guest.state().broadcastActivity(activity);
  const closeLobby = guest.state().broadcastActivity({ ...activity, watchParty: true });
  closePlayer();
  await pass(1000);
  expect(host.state().friendActivities.get('ben')).toMatchObject([{ watchParty: true }]);
  closeLobby();
  await pass(1000);
  expect(host.state().friendActivities.get('ben')).toEqual([]);
});

test('friends, guests and invites never receive the key in a poster URL, which the host keeps', async () => {
  const { pass, arrive, answered, host, guest } = await lobby();
  const cleo = arrive('cleo');
  const title = { imdbId: 'tt0000001', title: 'Film', poster: 'https://posters.test/a-key-of-my-own/1.jpg' };
  host.state().broadcastActivity({ ...title, mediaType: 'movie' });
  host.state().emitMediaChange({ ...title, type: 'movie' }, 0);
  await pass(1000);
  const code = await answered(cleo.state().createRoom({ ...title, type: 'movie' }));
  await answered(cleo.state().inviteFriend('ben', code!, 'Film'));
  const { media, friendActivities, pendingInvites } = guest.state();
  const sent = [media, friendActivities.get('anna')?.[0], pendingInvites[0]];
  expect(sent.map((one) => one?.poster)).toEqual(sent.map(() => metahubPosterUrl('tt0000001')));
  cleo.setNetwork(false);
  cleo.setNetwork(true);
  await pass(5000);
  expect(cleo.state().media?.poster).toBe(title.poster);
});

test('the notice of a friend request disappears when it is answered on another device', async () => {
  const { pass, guest, askToBeFriends, answerFriend } = await lobby();
  const sent = () => guest.state().friendNotices.map(({ requestedBy }) => requestedBy);
  for (const name of ['zoe', 'max']) askToBeFriends(name, 'ben');
  await pass(1000);
  expect(sent()).toEqual(['zoe', 'max']);
  answerFriend('ben', 'zoe');
  await pass(1000);
  expect(sent()).toEqual(['max']);
});

test('friend events that arrive while the list loads are not lost', async () => {
  const { pass, host, guest } = await lobby([{}, { delayMs: 300 }]);
  void guest.state().loadFriends();
  host.state().broadcastActivity({ imdbId: 'tt2', mediaType: 'movie', title: 'Other' });
  await pass(3000);
  expect(guest.state().friendActivities.get('anna')).toMatchObject([{ title: 'Other' }]);
});
