import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { World } from '../kinzo';
import { planSample } from '../samples';

const PIECES = ['000', '001'];

/**
 * Sends the samples' test card as a live channel: as HLS, and as one MPEG-TS file without end. A ticket stands in the path
 * of both, and only the newest one is served.
 */
export async function startChannelHost(world: World) {
  const cards = `${world.samples}/films/test-card`;
  const open = new Set<ServerResponse>();
  /** The path of every request, oldest first. */
  const requests: string[] = [];
  let ticket = 1;
  let isOver = false;

  const server = createServer(async ({ url = '' }, answer) => {
    requests.push(url);
    if (!url.startsWith(`/${ticket}/`)) return void answer.writeHead(403).end();
    if (url.endsWith('.m3u8')) {
      const playlist = await (await fetch(`${world.samples}/live/test/index.m3u8`)).text();
      answer.setHeader('content-type', 'application/vnd.apple.mpegurl');
      return void answer.end(playlist.replaceAll('/films/test-card', cards) + (isOver ? '#EXT-X-ENDLIST\n' : ''));
    }
    answer.setHeader('content-type', 'video/mp2t');
    for (const piece of PIECES) answer.write(await (await fetch(`${cards}/${piece}.ts`)).bytes());
    open.add(answer);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    requests,
    /** From now on the channel's add-on names this file under the newest ticket. */
    async offer(file: 'index.m3u8' | 'channel.ts') {
      const streams = [{ name: 'Live', title: 'Test Card', url: `${address}/${ticket}/${file}` }];
      await planSample(world, { path: '/lantern/stream/', body: { streams }, times: 100 });
    },
    /** The addresses named so far are refused. */
    renewTicket() {
      ticket += 1;
    },
    /** Ends what is being sent, as a host does that restarts. */
    hangUp() {
      for (const answer of open) answer.end();
      open.clear();
    },
    /** Whether the playlist says that the channel is over. */
    setOver(next: boolean) {
      isOver = next;
    },
    stop: () => server.close().closeAllConnections(),
  };
}
