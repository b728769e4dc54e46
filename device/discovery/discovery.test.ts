import { createSocket } from 'node:dgram';
import type { NetworkInterfaceInfo } from 'node:os';
import { expect, test, vi } from 'vitest';
import { broadcastAddress, discoveryRoutes } from './discovery';

// The test itself ends the wait for replies, so that it also works on a busy machine.
const time = vi.hoisted(() => ({ end: () => {} }));
vi.mock('node:timers/promises', () => ({ setTimeout: () => new Promise<void>((resolve) => (time.end = resolve)) }));

test('all probes are broadcast, and replies are returned in order of arrival', async () => {
  const server = createSocket('udp4');
  await new Promise<void>((resolve) => server.bind(0, resolve));
  const asked: string[] = [];
  server.on('message', async (message, { port, address }) => {
    // On a computer with several networks, each probe arrives more than once. Only the one sent over loopback counts.
    if (address !== '127.0.0.1' || asked.unshift(String(message)) < 2) return;
    for (const name of asked) await new Promise((sent) => server.send(`{"Name":"${name}"}`, port, address, sent));
    // Ends the waiting time only after all replies are read, which Node does between a timer and an immediate.
    setTimeout(() => setImmediate(time.end), 100);
  });
  const probes = [{ message: 'Who is slow?' }, { message: 'who is quick?' }];
  const response = await discoveryRoutes().request('/', {
    method: 'POST',
    body: JSON.stringify({ probes, port: server.address().port, timeMs: 500 }),
  });
  const replies = ((await response.json()) as { text: string }[]).map(({ text }) => text);
  expect(replies).toEqual(['{"Name":"who is quick?"}', '{"Name":"Who is slow?"}']);
  server.close();
});

test.each([
  ['192.168.1.20', '255.255.255.0', false, '192.168.1.255'],
  ['10.4.70.3', '255.255.240.0', false, '10.4.79.255'],
  ['127.0.0.1', '255.0.0.0', true, '127.0.0.1'],
])('%s with %s', (address, netmask, internal, expected) => {
  expect(broadcastAddress({ address, netmask, internal } as NetworkInterfaceInfo)).toBe(expected);
});
