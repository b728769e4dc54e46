import { io, type Socket } from 'socket.io-client';
import { afterAll, expect, test, vi } from 'vitest';
import { serve } from '../../server/serve';
import { backendClient } from '../../tests/backend';
import { createBackend } from '../backend';
import { MESSAGE_SCHEMAS } from './partyMessages';

const backend = createBackend({ sendMail: () => {}, withTestControls: true });
const { server, address } = await serve(backend.app, 0);
backend.attachSockets(server);
const sockets: Socket[] = [];
afterAll(async () => {
  for (const socket of sockets) socket.close();
  await backend.close();
});

type Person = Awaited<ReturnType<typeof arrive>>;

async function arrive() {
  const account = await backendClient(address).createAccount();
  const socket = await account.connect('party');
  const received: [event: string, payload: unknown][] = [];
  sockets.push(socket.onAny((event, payload) => received.push([event, payload])));
  const settle = () => socket.emitWithAck('time:sync', 0);
  await settle();
  return {
    account,
    socket,
    id: account.user.id,
    join: (code: string) => socket.emitWithAck('room:join', { code }),
    /** Resolves when the backend has handled the event. */
    async send(event: string, payload?: unknown) {
      socket.emit(event, payload);
      await settle();
    },
    /** Events received since the last call. */
    async newEvents() {
      await settle();
      return received.splice(0);
    },
  };
}

async function befriend(one: Person, other: Person) {
  await one.account.request('POST', '/friends/request', { username: other.account.user.username });
  await other.account.request('POST', '/friends/request', { username: one.account.user.username });
}

async function open(host: Person, settings: object = {}): Promise<string> {
  const wanted = { mediaImdbId: 'tt1', mediaType: 'movie', mediaTitle: 'Secret film', settings };
  const { roomCode } = (await host.account.request('POST', '/watchparty/rooms', wanted)).data;
  await host.join(roomCode);
  return roomCode;
}

async function playingRoom(settings: object = {}) {
  const [host, guest] = await Promise.all([arrive(), arrive()]);
  await befriend(host, guest);
  const code = await open(host, settings);
  await guest.join(code);
  await host.send('room:sync', { position: 50, paused: false, hostTs: Date.now() });
  await Promise.all([host.newEvents(), guest.newEvents()]);
  return { host, guest, code };
}

/** A payload that is valid for every event. */
const forEveryEvent = (code: string, userId: string) => ({
  code,
  roomCode: code,
  userId,
  targetUserId: userId,
  text: 'hi',
  emote: '🔥',
  source: { tags: 'x' },
  position: 5,
  paused: true,
  hostTs: 1,
  stalled: true,
  ready: true,
  approve: true,
  imdbId: 'tt2',
  type: 'movie',
  mediaType: 'movie',
  title: 'Other',
});

test("a stranger's socket learns nothing of a room and does nothing to it, whatever it sends", async () => {
  const failures = vi.spyOn(console, 'error');
  const { host, guest, code } = await playingRoom();
  const stranger = await arrive();
  const valid = forEveryEvent(code, guest.id);
  const all = (value: unknown) => Object.fromEntries(Object.keys(valid).map((name) => [name, value]));
  const responses: unknown[] = [];
  for (const payload of [valid, null, 7, [code], all({ a: [] }), all(-1), all('x'.repeat(1000))]) {
    for (const event of [...Object.keys(MESSAGE_SCHEMAS), 'constructor', '__proto__']) {
      stranger.socket.emit(event, payload, (response: unknown) => responses.push(response));
    }
  }
  const received = await stranger.newEvents();
  expect(responses).toContainEqual(expect.objectContaining({ messageKey: 'api.errors.thisPartyIsFriendsOnly' }));
  expect(JSON.stringify([received, responses])).not.toMatch(new RegExp(`Secret|matchKey|${host.id}|${guest.id}`));

  const dropped = new Promise((resolve) => stranger.socket.once('disconnect', resolve));
  stranger.socket.emit('room:chat', { ...valid, text: 'x'.repeat(2 ** 17) });
  await dropped;

  expect([await host.newEvents(), await guest.newEvents()]).toEqual([[], []]);
  expect((await guest.join(code)).room).toMatchObject({ participants: [{}, {}], state: { paused: false } });
  expect(failures).not.toHaveBeenCalled();
});

test("a guest can neither use the host's controls nor seek by pausing", async () => {
  const hostOnly = [
    'sync',
    'seek',
    'start_at',
    'force_start',
    'media_change',
    'source_update',
    'kick',
    'join_decision',
  ];
  const { host, guest, code } = await playingRoom({ pauseMode: 'host' });
  for (const name of [...hostOnly, 'play', 'pause']) await guest.send(`room:${name}`, forEveryEvent(code, guest.id));
  expect([await host.newEvents(), await guest.newEvents()]).toEqual([[], []]);

  const free = await playingRoom();
  await free.guest.send('room:pause', { position: 4000 });
  expect(await free.host.newEvents()).toMatchObject([['room:pause', { position: expect.closeTo(50, -2) }]]);
  const { position } = (await free.host.join(free.code)).room.state;
  await free.guest.send('room:pause', { position: position + 1.5 });
  expect(await free.host.newEvents()).toMatchObject([['room:pause', { position }]]);
});

test('chat messages are truncated, and a user who sends too many is told so', async () => {
  const { host, guest } = await playingRoom();
  for (let line = 0; line < 25; line++) guest.socket.emit('room:chat', { text: 'x'.repeat(9000) });
  expect((await guest.newEvents()).at(-1)).toMatchObject(['room:chat', { kind: 'system' }]);
  expect(await host.newEvents()).toMatchObject(Array(20).fill(['room:chat', { text: 'x'.repeat(500) }]));
});

test('a message sent after a change of networks arrives, though the old connection still looks open', async () => {
  const { host, guest } = await playingRoom();
  const next = await guest.account.connect('party');
  sockets.push(next);
  next.emit('room:chat', { text: 'back on mobile' });
  await next.emitWithAck('time:sync', 0);
  expect(await host.newEvents()).toMatchObject([['room:chat', { text: 'back on mobile' }]]);
});

test('a host can rejoin right after hundreds of queued positions', async () => {
  const { host, code } = await playingRoom();
  for (let sent = 0; sent < 300; sent++) host.socket.emit('room:sync', { position: 50, paused: false, hostTs: 1 });
  expect(await host.join(code)).toMatchObject({ room: { roomCode: code } });
});

test('a connection that sends thousands of messages at once is closed', async () => {
  const { socket } = await arrive();
  const closed = new Promise((resolve) => socket.once('disconnect', resolve));
  for (let count = 0; count < 3000; count++) socket.emit('keepalive');
  expect(await closed).toMatch(/^transport/);
});

test('a member who no longer reads is disconnected, and the start stops waiting for them', async () => {
  const [host, guest, silent] = await Promise.all([arrive(), arrive(), arrive()]);
  const code = await open(host, { friendsOnly: false });
  const auth = { token: silent.account.tokens.accessToken };
  const socket = io(address, { forceNew: true, transports: ['polling'], auth });
  sockets.push(socket);
  await socket.emitWithAck('room:join', { code });
  await guest.join(code);
  const { engine } = socket.io;
  Object.assign(engine.transport, { doPoll: () => {} });
  for (let count = 0; count < 1900; count++) socket.emit('time:sync', 0, () => {});
  await new Promise<void>((resolve) => engine.once('drain', resolve));
  await host.send('room:start_at', { position: 0 });
  for (let position = 0; position < 150; position++) host.socket.emit('room:seek', { position });
  await host.newEvents();
  const events = await guest.newEvents();
  const [lost, ...later] = events.slice(events.findIndex(([event]) => event === 'room:present_state'));
  expect(lost).toEqual(['room:present_state', { userId: silent.id, present: false }]);
  expect(JSON.stringify(later)).not.toContain(silent.id);
});

test('a reloaded page is invited back, though its old connection still looks open', async () => {
  const { guest, code } = await playingRoom();
  const next = await guest.account.connect('party');
  sockets.push(next);
  const invite = new Promise((resolve) => next.once('friend:invite_received', resolve));
  next.disconnect().connect();
  expect(await invite).toMatchObject({ roomCode: code, fromUsername: '' });
});

test('a blocked user reaches nobody and cannot join', async () => {
  const { host, guest, code } = await playingRoom({ friendsOnly: false });
  const [pest, other] = await Promise.all([arrive(), arrive()]);
  await pest.join(code);
  await guest.account.request('POST', `/friends/block/${pest.id}`);
  await guest.newEvents();
  await pest.send('room:chat', { text: 'boo' });
  await pest.send('room:reaction', { emote: '💀' });
  const invite = await pest.socket.emitWithAck('watchparty:invite', { targetUserId: guest.id, roomCode: code });
  expect([invite.success, await guest.newEvents()]).toEqual([false, []]);
  expect(JSON.stringify(await guest.join(code))).not.toContain('boo');

  await host.account.request('POST', `/friends/block/${pest.id}`);
  expect((await pest.newEvents()).at(-1)?.[0]).toBe('room:kicked');
  expect(await pest.join(code)).toEqual({ error: { code: 'NOT_ALLOWED' } });
  await host.account.request('POST', `/friends/block/${other.id}`);
  expect(await other.join(code)).toEqual({ error: { code: 'NOT_ALLOWED' } });
});

test('a guest who blocks the host leaves, and is not told of a removal', async () => {
  const { host, guest, code } = await playingRoom();
  await guest.account.request('POST', `/friends/block/${host.id}`);
  expect(await guest.newEvents()).toMatchObject([
    ['friend:list_changed', undefined],
    ['room:closed', { code, messageKey: 'api.errors.youAreNoLongerInThisParty', goesOn: true }],
    ['friend:party_ended', { userId: host.id, code }],
  ]);
  expect(await host.newEvents()).toContainEqual([
    'room:participant_left',
    expect.objectContaining({ userId: guest.id }),
  ]);
});

test('a removed guest has to knock again, and can be invited back', async () => {
  const [host, guest] = await Promise.all([arrive(), arrive()]);
  await befriend(host, guest);
  const roomCode = await open(host, { approveJoins: true });
  for (let round = 0; round < 2; round++) {
    expect(await guest.join(roomCode)).toMatchObject({ pendingApproval: true });
    await host.send('watchparty:invite', { targetUserId: guest.id, roomCode });
    expect(await guest.join(roomCode)).toHaveProperty('room');
    await host.send('room:kick', { userId: guest.id });
  }
});

test('the end of a friendship withdraws an invite, but not a seat', async () => {
  const [host, guest, seated] = await Promise.all([arrive(), arrive(), arrive()]);
  for (const friend of [guest, seated]) await befriend(host, friend);
  const roomCode = await open(host, { approveJoins: true, friendsOnly: false });
  for (const { id } of [guest, seated]) await host.send('watchparty:invite', { targetUserId: id, roomCode });
  await seated.join(roomCode);
  for (const { id } of [guest, seated]) await host.account.request('DELETE', `/friends/${id}`);
  expect(await guest.newEvents()).toContainEqual(['friend:invite_revoked', { roomCode }]);
  expect([await guest.join(roomCode), await seated.join(roomCode)]).toMatchObject([
    { pendingApproval: true },
    { room: {} },
  ]);
  // The event is repeated for users who were offline when it was first sent.
  guest.socket.disconnect().connect();
  expect(await guest.newEvents()).toContainEqual(['friend:invite_revoked', { roomCode }]);
  await befriend(host, guest);
  await host.send('watchparty:invite', { targetUserId: guest.id, roomCode });
  await guest.newEvents();
  guest.socket.disconnect().connect();
  expect(await guest.newEvents()).not.toContainEqual(['friend:invite_revoked', { roomCode }]);
  await host.send('room:leave', { code: roomCode });
  expect(await guest.newEvents()).toContainEqual(['friend:invite_revoked', { roomCode }]);
});

test('a removal sent on a dead connection is repeated on the next one, and then the guest can join again', async () => {
  const { host, guest, code } = await playingRoom();
  const next = await guest.account.connect('party');
  sockets.push(next);
  await host.send('room:kick', { userId: guest.id });
  const refused = { messageKey: 'api.errors.youWereRemovedFromThisParty' };
  expect(await next.emitWithAck('room:join', { code })).toMatchObject(refused);
  expect(await next.emitWithAck('room:join', { code })).toHaveProperty('room');

  await host.send('room:kick', { userId: guest.id });
  for (const socket of [next, guest.socket]) socket.close();
  await expect.poll(host.newEvents).toContainEqual(['friend:offline', { userId: guest.id }]);
  const reloaded = await guest.account.connect('party');
  sockets.push(reloaded);
  expect(await reloaded.emitWithAck('room:join', { code })).toHaveProperty('room');
});

test('a link to a party that is over says so', async () => {
  const host = await arrive();
  const code = await open(host);
  const status = async (of: string) => (await host.account.request('GET', `/share/party/${of}`)).data.status;
  expect([await status(code), await status('ZZZZZZ')]).toEqual(['open', 'unknown']);
  await host.send('room:leave', { code });
  expect(await status(code.toLowerCase())).toBe('ended');
});

test('a full room is open to its members, and inviting a friend to it fails', async () => {
  const { host, guest, code } = await playingRoom({ friendsOnly: false });
  const others = await Promise.all(Array.from({ length: 9 }, arrive));
  for (const other of others.slice(1)) await other.join(code);
  const status = async ({ account }: Person) => (await account.request('GET', `/share/party/${code}`)).data.status;
  expect(await Promise.all([host, guest, others[0]!].map(status))).toEqual(['open', 'open', 'full']);
  await befriend(host, others[0]!);
  const invite = { targetUserId: others[0]!.id, roomCode: code };
  expect(await host.socket.emitWithAck('watchparty:invite', invite)).toMatchObject({
    success: false,
    messageKey: 'api.errors.roomIsFull',
  });
});

test('hidden activity stays hidden: live, in the list, without a profile and as a hosted party', async () => {
  const [anna, ben] = await Promise.all([arrive(), arrive()]);
  await befriend(anna, ben);
  const film = { imdbId: 'tt1', mediaType: 'movie', title: 'Secret film' };
  await anna.send('activity:update', { ...film, profileId: anna.account.profileId });
  expect((await ben.newEvents()).at(-1)).toMatchObject(['friend:activity_update', { activities: [film] }]);

  await anna.account.request('PATCH', '/friends/activity-visibility', { visible: false });
  expect(await ben.newEvents()).toEqual([['friend:activity_update', { userId: anna.id, activities: [] }]]);
  await anna.send('activity:update', { ...film, watchParty: true });
  await open(anna);
  expect(await ben.newEvents()).toEqual([]);
  expect((await ben.account.request('GET', '/friends')).data).toMatchObject([
    { isOnline: true, activities: [], hostedParty: null },
  ]);
});
