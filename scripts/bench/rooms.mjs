import { setTimeout as sleep } from 'node:timers/promises';
import { register } from 'tsx/esm/api';

register();
const { backendClient } = await import('../../tests/backend.ts');

const [ROOMS, MEMBERS, SAMPLES, SAMPLE_MS] = [200, 5, 8, 2000];

/** Measures how long a host's playback position takes to reach the guests, over real sockets, while all rooms play. */
export default async ({ backend }) => {
  const client = backendClient(backend);
  const times = [];
  const rooms = [];
  for (let index = 0; index < ROOMS; index++) {
    const accounts = await Promise.all(
      Array.from({ length: MEMBERS }, () => client.createAccount({ confirmed: false })),
    );
    const wanted = { mediaImdbId: 'tt1', mediaType: 'movie', settings: { friendsOnly: false } };
    const { roomCode: code } = (await accounts[0].request('POST', '/watchparty/rooms', wanted)).data;
    const sockets = await Promise.all(accounts.map((account) => account.connect('party')));
    for (const socket of sockets) {
      await socket.emitWithAck('room:join', { code });
      socket.on('room:sync', ({ position }) => times.push(performance.now() - position * 1000));
    }
    rooms.push(sockets);
  }
  await Promise.all(
    rooms.map(async ([host]) => {
      await sleep(Math.random() * SAMPLE_MS);
      for (let sample = 0; sample < SAMPLES; sample++) {
        host.emit('room:sync', { position: performance.now() / 1000, paused: false, hostTs: Date.now() });
        await sleep(SAMPLE_MS);
      }
    }),
  );
  for (const socket of rooms.flat()) socket.close();
  times.sort((a, b) => a - b);
  return [
    [
      "200 rooms of five: a host's sample passed on, 95 in 100 (limit 50)",
      times[Math.floor(times.length * 0.95)],
      'ms',
    ],
    ['200 rooms of five: samples that never arrived', ROOMS * (MEMBERS - 1) * SAMPLES - times.length, ''],
  ];
};
