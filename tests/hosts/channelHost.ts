import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { World } from '../kinzo';
import { planSample } from '../samples';

const FIRST_PIECES = ['000.ts', '001.ts'];
const KEY = { 'x-api-key': 'viewer-1' };

/**
 * Serves the samples' test card as a live channel, either as HLS or as an endless MPEG-TS file. Paths contain a ticket,
 * and only the latest one is valid. HLS segments are on another host, and all requests need a key.
 */
export async function startChannelHost(world: World) {
  const open = new Set<ServerResponse>();
  /** The highest number of MPEG-TS responses that were open at the same time. */
  let mostOpen = 0;
  /** Paths of all requests for the playlist or MPEG-TS file, oldest first. */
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
      open.add(response);
      response.once('close', () => open.delete(response));
      mostOpen = Math.max(mostOpen, open.size);
      response.setHeader('content-type', 'video/mp2t');
      for (const piece of FIRST_PIECES) response.write(await fetchPiece(piece));
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;

  return {
    requests,
    mostOpen: () => mostOpen,
    /** Makes the add-on offer this file with the latest ticket. */
    async offer(file: 'index.m3u8' | 'channel.ts') {
      const url = `http://127.0.0.1:${port}/${ticket}/${file}`;
      const behaviorHints = { proxyHeaders: { request: KEY } };
      const streams = [{ name: 'Live', title: 'Test Card', url, behaviorHints }];
      await planSample(world, { path: '/lantern/stream/', body: { streams }, times: 100 });
    },
    /** Invalidates all URLs offered so far. */
    renewTicket() {
      ticket += 1;
    },
    /** Ends open responses, as if the host restarted. */
    hangUp() {
      for (const response of open) response.end();
      open.clear();
    },
    /** Whether the host accepts requests without responding. */
    setSilent(next: boolean) {
      isSilent = next;
    },
    /** Whether the playlist marks the channel as ended. */
    setOver(next: boolean) {
      isOver = next;
    },
    stop: () => server.close().closeAllConnections(),
  };
}
