import { createSocket } from 'node:dgram';
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import { Hono } from 'hono';

interface DiscoveryRequest {
  probes: { message: string }[];
  port: number;
  timeMs: number;
}

export interface DiscoveryReply {
  text: string;
}

const MAX_TIME_MS = 10_000;
/** More than the number of servers in any home. */
const MAX_REPLIES = 256;

/** Broadcast address of an interface's network. For loopback, the address itself. */
export function broadcastAddress({ address, netmask, internal }: NetworkInterfaceInfo): string {
  if (internal) return address;
  const mask = netmask.split('.').map(Number);
  return address
    .split('.')
    .map((part, index) => Number(part) | (255 - (mask[index] ?? 255)))
    .join('.');
}

async function discover({ probes, port, timeMs }: DiscoveryRequest): Promise<DiscoveryReply[]> {
  const replies: DiscoveryReply[] = [];
  const socket = createSocket('udp4');
  // If a network refuses broadcasts, there are just no replies from it.
  socket.on('error', () => {});
  socket.on('message', (text) => {
    if (replies.length < MAX_REPLIES) replies.push({ text: text.toString('utf8') });
  });
  await new Promise<void>((resolve) => socket.bind(0, resolve));
  socket.setBroadcast(true);
  const networks = Object.values(networkInterfaces()).flatMap((list) => list ?? []);
  // Uses the broadcast address of each network, since 255.255.255.255 only reaches one of them.
  const addresses = new Set(networks.filter(({ family }) => family === 'IPv4').map(broadcastAddress));
  // The sample servers have their own port, since a real server may use the standard one. The end-to-end tests only
  // query the sample servers.
  const samplesPort = Number(process.env.SAMPLES_DISCOVERY_PORT);
  if (samplesPort && process.env.KINZO_TEST === '1') addresses.clear();
  for (const { message } of probes) {
    for (const address of addresses) socket.send(message, port, address, () => {});
    if (samplesPort) socket.send(message, samplesPort, '127.0.0.1', () => {});
  }
  await wait(Math.min(timeMs, MAX_TIME_MS));
  socket.close();
  return replies;
}

/** Finds media servers on the local network. */
export function discoveryRoutes(): Hono {
  const app = new Hono();
  app.post('/', async (context) => context.json(await discover(await context.req.json<DiscoveryRequest>())));
  return app;
}
