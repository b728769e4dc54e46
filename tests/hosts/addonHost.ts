import { createServer, type ServerResponse } from 'node:http';

export interface AddonHost {
  manifestUrls: string[];
  /** From now on, the add-ons for which `isSilent` returns true accept requests without responding. */
  silence(isSilent: (addon: number) => boolean): void;
  /** URLs that got a response since the last call of `silence`. */
  responded: string[];
  stop(): void;
}

const json = (response: ServerResponse, body: unknown) => {
  response.setHeader('content-type', 'application/json');
  response.end(JSON.stringify(body));
};

/**
 * Many add-ons, each with some catalogues of ten films, and one source for every title. A search for "lighthouse" gives
 * two results per add-on: one of its own, then one that all add-ons share.
 */
export async function startAddonHost(addons: number, catalogs: number): Promise<AddonHost> {
  let isSilent = (_addon: number) => false;
  const responded: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    const [, number = '', resource, , id = ''] = url.split('/');
    if (isSilent(Number(number))) return;
    responded.push(url);
    if (resource === 'manifest.json') {
      const offered = Array.from({ length: catalogs }, (_, at) => ({
        type: 'movie',
        id: `c${at}`,
        name: `Films ${at}`,
        extraSupported: ['search'],
      }));
      const resources = ['catalog', 'stream'];
      json(response, { id: `test.${number}`, name: `Addon ${number}`, resources, catalogs: offered });
    } else if (resource === 'stream') {
      json(response, { streams: [{ name: `Source ${number}`, url: 'http://film.test/1.mp4' }] });
    } else if (url.includes('search=lighthouse')) {
      const own = (name: string) => ({ id: `test${number}:${name}`, type: 'movie', name });
      json(response, { metas: [own('Lighthouse Keepers'), { ...own('The Lighthouse'), imdb_id: 'tt0000001' }] });
    } else {
      const catalog = id.replace(/\D/g, '');
      const film = (at: number) => ({
        id: `test${number}:${id}:${at}`,
        type: 'movie',
        name: `Film ${number}.${catalog}.${at}`,
      });
      json(response, { metas: Array.from({ length: 10 }, (_, at) => film(at)) });
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const bound = server.address();
  const host = `http://127.0.0.1:${typeof bound === 'object' && bound ? bound.port : 0}`;
  return {
    manifestUrls: Array.from({ length: addons }, (_, number) => `${host}/${number}/manifest.json`),
    responded,
    silence(next) {
      isSilent = next;
      responded.length = 0;
    },
    stop() {
      server.close().closeAllConnections();
    },
  };
}
