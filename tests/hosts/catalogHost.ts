import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

interface ListAddon {
  catalogs: readonly object[];
  /** Returned by every catalogue and search. */
  titles: readonly object[];
}

/** Hosts add-ons by name. They provide catalogues only, no details of a title. */
export async function startCatalogHost(addons: Record<string, ListAddon>) {
  const server = createServer(({ url = '' }, response) => {
    const [, name = '', resource] = url.split('/');
    const { catalogs, titles } = addons[name]!;
    const manifest = { id: `test.${name}`, name, resources: ['catalog'], catalogs };
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify(resource === 'manifest.json' ? manifest : { metas: titles }));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    manifestUrls: Object.keys(addons).map((name) => `http://127.0.0.1:${port}/${name}/manifest.json`),
    stop: () => server.close().closeAllConnections(),
  };
}
