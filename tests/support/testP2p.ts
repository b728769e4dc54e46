import { vi } from 'vitest';
import { storage } from '#/core/storage';
import type { Fields } from '#/core/values/records';
import type { HttpResponse } from '#/platform/http';
import { createP2pService } from '#/sources/p2p/p2pService';

/** The P2P service with a fake engine. Torrents have the status set by the test, or else keep searching. */
export function createTestP2p({ hasEngine = true, enabled = true } = {}) {
  const world = {
    statuses: {} as Record<string, Fields>,
    open: new Set<string>(),
    isWifi: true,
    online: [] as string[],
    /** Response fields by URL. The default is an empty body, with status 200 for servers in `online`, else 502. */
    responses: {} as Record<string, Partial<HttpResponse>>,
  };
  const engine = {
    available: async () => true,
    options: async () => '{"profiles":["balanced","fast"],"caches":["gb2"],"default_cache":"gb2"}',
    start: vi.fn(async () => '{}'),
    async open(request: string) {
      const id = JSON.parse(request).info_hash;
      world.open.add(id);
      return JSON.stringify({ id });
    },
    status: async (id: string) =>
      JSON.stringify(world.statuses[id] ?? { phase: 'searching', peers_live: 2, down_bps: 2048 }),
    close: async (id: string) => void world.open.delete(id),
    closeAll: async () => world.open.clear(),
    clearCache: vi.fn(async () => 0),
    cacheUsage: async () => 0,
  };
  const report = vi.fn();
  storage.clear();
  storage.setJSON('kinzo.p2p.v1', { enabled });
  const service = createP2pService({
    engine: hasEngine ? engine : undefined,
    storage,
    report,
    readNetwork: async () => ({ isConnected: true, isWifi: world.isWifi }),
    async http({ url }) {
      const status = world.online.some((server) => url.startsWith(`${server}/`)) ? 200 : 502;
      return { status, url, headers: {}, body: new Uint8Array(), text: () => '', ...world.responses[url] };
    },
  });
  return { service, engine, world, report };
}
