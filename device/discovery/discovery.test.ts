import { createSocket } from 'node:dgram';
import type { NetworkInterfaceInfo } from 'node:os';
import { expect, test } from 'vitest';
import { addressOfAll, discovery } from './discovery';

test('servers on the network are asked in their own words and answer in their order', async () => {
  const server = createSocket('udp4');
  await new Promise<void>((resolve) => server.bind(0, resolve));
  server.on('message', (message, { port, address }) => {
    const delay = message.toString() === 'Who is slow?' ? 100 : 0;
    setTimeout(() => server.send(`{"Name":"${message}"}`, port, address), delay);
  });
  const probes = [{ message: 'Who is slow?' }, { message: 'who is quick?' }];
  const answer = await discovery().request('/', {
    method: 'POST',
    body: JSON.stringify({ probes, port: server.address().port, timeMs: 500 }),
  });
  const replies = ((await answer.json()) as { text: string }[]).map(({ text }) => text);
  // A computer with several networks is asked, and answers, on each.
  expect([...new Set(replies)]).toEqual(['{"Name":"who is quick?"}', '{"Name":"Who is slow?"}']);
  server.close();
});

test.each([
  ['192.168.1.20', '255.255.255.0', false, '192.168.1.255'],
  ['10.4.70.3', '255.255.240.0', false, '10.4.79.255'],
  ['127.0.0.1', '255.0.0.0', true, '127.0.0.1'],
])('%s with %s', (address, netmask, internal, expected) => {
  expect(addressOfAll({ address, netmask, internal } as NetworkInterfaceInfo)).toBe(expected);
});
