import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { World } from '../kinzo';
import { planSample } from '../samples';

const FIRST_PIECES = ['000.ts', '001.ts'];
const KEY = { 'x-api-key': 'viewer-1' };

/**
 * Sends the samples' test card as a live channel: as HLS, and as one MPEG-TS file without end. A ticket stands in the path
 * of both, and only the newest one is served. The pieces of HLS lie on another host, and all requests need a key.
 */
export async function startChannelHost(world: World) {
  const open = new Set<ServerResponse>();
  /** The path of every request for the channel itself, oldest first. */
  const requests: string[] = [];
  let ticket = 1;
  let isOver = false;
  let isSilent = false;
  const fetchPiece = async (name: string) =>
    Buffer.from(await (await fetch(`${world.samples}/films/test-card/${name}`)).arrayBuffer());

  const server = createServer(async ({ url = '', headers }, response) => {
    const [, folder, name = ''] = url.split('/');
    const isPiece = folder === 'pieces';
    if (!isPiece) requests.push(url);
    if (isSilent) return;
    if (headers['x-api-key'] !== KEY['x-api-key'] || !(isPiece || folder === `${ticket}`)) {
      response.writeHead(403).end();
    } else if (isPiece) {
      response.end(await fetchPiece(name));
    } else if (name.endsWith('.m3u8')) {
      const playlist = await (await fetch(`${world.samples}/live/test/index.m3u8`)).text();
      const pieces = `http://localhost:${port}/pieces`;
      response.end(playlist.replaceAll('/films/test-card', pieces) + (isOver ? '#EXT-X-ENDLIST\n' : ''));
    } else {
      response.setHeader('content-type', 'video/mp2t');
      for (const piece of FIRST_PIECES) response.write(await fetchPiece(piece));
      open.add(response);
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;

  return {
    requests,
    /** From now on the channel's add-on names this file under the newest ticket. */
    async offer(file: 'index.m3u8' | 'channel.ts') {
      const url = `http://127.0.0.1:${port}/${ticket}/${file}`;
      const behaviorHints = { proxyHeaders: { request: KEY } };
      const streams = [{ name: 'Live', title: 'Test Card', url, behaviorHints }];
      await planSample(world, { path: '/lantern/stream/', body: { streams }, times: 100 });
    },
    /** The addresses named so far are refused. */
    renewTicket() {
      ticket += 1;
    },
    /** Ends what is being sent, as a host does that restarts. */
    hangUp() {
      for (const response of open) response.end();
      open.clear();
    },
    /** Whether it takes requests and never answers them. */
    setSilent(next: boolean) {
      isSilent = next;
    },
    /** Whether the playlist says that the channel is over. */
    setOver(next: boolean) {
      isOver = next;
    },
    stop: () => server.close().closeAllConnections(),
  };
}
