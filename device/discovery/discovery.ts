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
/** More than a home has servers; each answers with a line of JSON. */
const MAX_REPLIES = 256;

/** Where every computer of an interface's network hears; this computer itself for its own interface. */
export function addressOfAll({ address, netmask, internal }: NetworkInterfaceInfo): string {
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
  // A network that refuses a broadcast only means that nobody answers from there.
  socket.on('error', () => {});
  socket.on('message', (text) => {
    if (replies.length < MAX_REPLIES) replies.push({ text: text.toString('utf8') });
  });
  await new Promise<void>((resolve) => socket.bind(0, resolve));
  socket.setBroadcast(true);
  const networks = Object.values(networkInterfaces()).flatMap((list) => list ?? []);
  // By each network's own address: the general one leaves the computer through a single network.
  const addresses = new Set(networks.filter(({ family }) => family === 'IPv4').map(addressOfAll));
  // The sample servers listen elsewhere, to leave the usual port to a real one. Journeys ask them alone.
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

/** Asks the local network for media servers. */
export function discovery(): Hono {
  const app = new Hono();
  app.post('/', async (context) => context.json(await discover(await context.req.json<DiscoveryRequest>())));
  return app;
}
