import { afterAll } from 'vitest';
import { serve } from '../server/serve';
import { backendClient } from '../tests/backend';
import { type BackendOptions, createBackend } from './backend';

/** Starts a backend with sockets and test controls on a free port. It runs until the test file ends. */
export async function startTestBackend(options: Partial<BackendOptions> = {}) {
  const backend = createBackend({ sendMail: () => {}, withTestControls: true, ...options });
  const { server, address } = await serve(backend.app, 0);
  backend.attachSockets(server);
  afterAll(() => backend.close());
  return { backend, address, client: backendClient(address) };
}
