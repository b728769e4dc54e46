import { createServer, type RequestListener } from 'node:http';
import { vi } from 'vitest';
import { createCompanion } from '../../device/companion';
import { serve } from '../../server/serve';

const closing: (() => void)[] = [];

/** The app's HTTP client for external hosts, with a real companion. */
export async function startCompanionHttp() {
  const companion = createCompanion({ dist: '/', home: '/', settings: {} });
  for (const _lane of [0, 1, 2, 3]) {
    const { server, address } = await serve(companion.app, 0);
    companion.addresses.push(address);
    closing.push(() => server.close().closeAllConnections());
  }
  const secret = companion.app.routes.find(({ path }) => path.startsWith('/device/') && path.endsWith('/http'))!.path;
  const launch = { device: secret.replace(/\/http$/, ''), lanes: companion.addresses, settings: {} };
  vi.stubGlobal('document', { getElementById: () => ({ textContent: JSON.stringify(launch) }) });
  const { httpRequest } = await import('#/platform/http');
  vi.unstubAllGlobals();
  return httpRequest;
}

export async function startHost(respond: RequestListener): Promise<string> {
  const server = createServer(respond);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  closing.push(() => server.close().closeAllConnections());
  const bound = server.address();
  return `http://127.0.0.1:${typeof bound === 'object' && bound ? bound.port : 0}`;
}

export function stopHosts(): void {
  for (const close of closing.splice(0)) close();
}
