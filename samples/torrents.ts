/*
 * Turns sample films into torrents that are shared from this computer. When a film is first
 * requested, the add-on has it rendered and seeded, then responds with the torrent's hash and the
 * address of the tracker route. The tracker names the local seeder as its one peer. The streaming
 * route serves the same file by hash, so it finds only films that have already been seeded.
 */
import { Hono } from 'hono';
import type WebTorrent from 'webtorrent';
import { sizeText } from './addons/releases';
import { createStreamAddon } from './addons/streams';
import type { FilmStore } from './films/filmStore';
import { type Playable, playable } from './library/playables';
import { sendFile } from './ranges';

const TAIL = '480p.WEB-DL.AAC2.0.H.264-HIVE';

/** Films as real torrents, with an add-on that lists them, a tracker, a seeder on loopback and a streaming server. */
export function createTorrents(films: FilmStore) {
  let seeder: Promise<WebTorrent> | undefined;
  const hashOfFilm = new Map<string, Promise<string>>();
  const fileOfHash = new Map<string, string>();

  async function seed(film: Playable): Promise<string> {
    const file = await films.film(film, 'mp4');
    seeder ??= import('webtorrent').then(
      ({ default: Client }) =>
        new Client({ dht: false, lsd: false, utp: false, torrentPort: { host: '127.0.0.1', port: 0 } }),
    );
    const client = await seeder;
    const hash = await new Promise<string>((done) =>
      client.seed(file, { announce: [] }, ({ infoHash }) => done(infoHash)),
    );
    fileOfHash.set(hash, file);
    return hash;
  }

  // A torrent's hash depends on the file, so the first response for a film waits until the film is rendered.
  const addon = createStreamAddon(
    { id: 'home.kinzo.hive', name: 'The Hive', description: 'Torrents, shared from this computer.', path: 'hive' },
    async ({ id, origin }) => {
      const film = playable(id, Date.now());
      if (!film) return null;
      // Stores the promise, not the hash, so that requests arriving during the rendering share one
      // seeding. A failure removes it, and the next request tries again.
      if (!hashOfFilm.has(film.key)) hashOfFilm.set(film.key, seed(film));
      const infoHash = await hashOfFilm.get(film.key)!.catch((error) => {
        hashOfFilm.delete(film.key);
        throw error;
      });
      const title = `${film.releaseName}.${TAIL}\n👤 1 ${sizeText(film, 'torrent')}`;
      return { streams: [{ name: 'Hive\n480p', title, infoHash, fileIdx: 0, sources: [`tracker:${origin}/tracker`] }] };
    },
  );

  const routes = new Hono();
  routes.get('/tracker', async (context) => {
    const port = (await seeder)?.torrentPort ?? 0;
    // A peer is six bytes: the address, then the port with its high byte first. Port 6881 becomes
    // 26, 225. Until a film has been requested, the port is 0.
    const peer = Buffer.from([127, 0, 0, 1, port >> 8, port & 255]);
    return context.body(Buffer.concat([Buffer.from('d8:intervali900e5:peers6:'), peer, Buffer.from('e')]));
  });
  routes.get('/streaming-server/heartbeat', (context) => context.json({ success: true }));
  routes.get('/streaming-server/:hash/:index{0|-1}', (context) => {
    const file = fileOfHash.get(context.req.param('hash'));
    return file ? sendFile(context, file, 'video/mp4') : context.notFound();
  });

  return { addon, routes };
}
