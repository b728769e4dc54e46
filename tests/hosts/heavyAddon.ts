import { randomBytes } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

const TITLES = 10;
const EPISODES = 530;

/** Random text, which hardly compresses. */
const words = (bytes: number) => randomBytes((bytes * 3) / 4).toString('base64');

/** The first half of an image of 200 x 200 pixels. */
function halfPicture(): Buffer {
  const picture = Buffer.alloc(60_054, 0x60);
  picture.fill(0, 0, 54).write('BM');
  for (const [at, value] of [
    [2, 120_054],
    [10, 54],
    [14, 40],
    [18, 200],
    [22, 200],
  ])
    picture.writeUInt32LE(value!, at);
  picture.writeUInt16LE(1, 26);
  picture.writeUInt16LE(24, 28);
  return picture;
}

/**
 * An add-on with large responses: 262 KB for a row of Home, and 530 KB for the details of a series. No other add-on has
 * these details. The posters never finish loading.
 */
export async function startHeavyAddon(rows: number) {
  const manifest = {
    id: 'test.heavy',
    version: '1.0.0',
    name: 'Heavy',
    types: ['series'],
    resources: ['catalog', 'meta'],
    catalogs: Array.from({ length: rows }, (_, row) => ({ type: 'series', id: `row${row}`, name: `Row ${row}` })),
  };
  const posters = { open: 0 };
  const server = createServer(({ url = '', headers }, response) => {
    const json = (body: unknown) => response.setHeader('content-type', 'application/json').end(JSON.stringify(body));
    const id = decodeURIComponent(/series\/([^/.]*)/.exec(url)?.[1] ?? '');
    if (url.startsWith('/poster')) {
      posters.open += 1;
      response.on('close', () => {
        posters.open -= 1;
      });
      response.writeHead(200, { 'content-type': 'image/bmp', 'content-length': 120_054 }).write(halfPicture());
    } else if (url.startsWith('/catalog')) {
      const title = (_: unknown, at: number) => ({
        id: `heavy:${id}:${at}`,
        type: 'series',
        name: `Series ${at} of ${id}`,
        description: words(26_000),
        poster: `http://${headers.host}/poster/${id}/${at}`,
      });
      json({ metas: Array.from({ length: TITLES }, title) });
    } else if (url.startsWith('/meta')) {
      const episode = (_: unknown, at: number) => ({
        id: `${id}:1:${at + 1}`,
        season: 1,
        episode: at + 1,
        name: `Episode ${at + 1}`,
        overview: words(900),
      });
      json({ meta: { id, type: 'series', name: 'A Long Series', videos: Array.from({ length: EPISODES }, episode) } });
    } else json(manifest);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    port: (server.address() as AddressInfo).port,
    posters,
    stop: () => void server.close().closeAllConnections(),
  };
}
