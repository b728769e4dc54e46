import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { findSharedBackend } from './sharedBackend.mjs';

const SECURE = 'https://127.0.0.1:2/kinzo';

test.each<[string, (response: ServerResponse) => unknown, string | null, RegExp | undefined]>([
  ['are available', (response) => response.setHeader('x-dns-prefetch-control', 'off').end('{}'), null, undefined],
  ['are not known to the proxy', (response) => response.writeHead(403).end(), null, / with status 403, but not/],
  [
    'are reached by https alone',
    (response) => response.writeHead(301, { Location: `${SECURE}/config/season` }).end(),
    SECURE,
    / does not answer \(ECONNREFUSED\)/,
  ],
  [
    'lie behind a login page',
    (response) => response.writeHead(302, { Location: 'https://login.example' }).end(),
    null,
    / with status 302, but not/,
  ],
])('the start reports whether the shared accounts %s', async (_what, reply, address, problem) => {
  const server = createServer((_request, response) => void reply(response)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const given = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const found = await findSharedBackend(`${given}/`);
  server.close();
  expect(found.address).toBe(address ?? given);
  if (problem) expect(found.problem).toMatch(problem);
  else expect(found.problem).toBeUndefined();
});
