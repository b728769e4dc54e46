import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { serve } from '../server/serve';
import { createCompanion } from './companion';

/** Starts a companion for unit tests, which can add their own hosts. */
export async function startTestCompanion() {
  const home = await mkdtemp(join(tmpdir(), 'kinzo-device-'));
  await writeFile(join(home, 'index.html'), '<div id="root"></div>');
  await mkdir(join(home, 'downloads'));
  const companion = createCompanion({ dist: home, home, settings: {} });
  const served = await serve(companion.app, 0);
  companion.addresses.push(served.address);
  const servers = [served.server];
  const page = await (await fetch(served.address)).text();
  const secret = /"device":"([^"]+)"/.exec(page)?.[1] ?? '';
  return {
    companion,
    home,
    origin: served.address,
    /** Sends a request with the secret, as the page does. */
    ask: (path: string, init: RequestInit) => fetch(served.address + secret + path, { method: 'POST', ...init }),
    async startHost(respond: RequestListener): Promise<string> {
      const server = createServer(respond);
      await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
      servers.push(server);
      return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    },
    async stop(): Promise<void> {
      for (const server of servers) server.close().closeAllConnections();
      await companion.stop();
      await rm(home, { recursive: true, force: true });
    },
  };
}
