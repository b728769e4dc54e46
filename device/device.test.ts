import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createDevice } from './device';

const dist = mkdtempSync(join(tmpdir(), 'kinzo-dist-'));
writeFileSync(join(dist, 'index.html'), '<div id="root"></div>');
const { app } = createDevice({ dist, settings: { API_BASE_URL: 'http://127.0.0.1:1' } });

test.each([
  ['the page itself', { host: '127.0.0.1:4100' }, 200],
  ['a foreign name that resolves to loopback', { host: 'evil.example:4100' }, 403],
  ['a page of another origin', { host: '127.0.0.1:4100', origin: 'http://127.0.0.1:9' }, 403],
])('%s gets %s: %i', async (_who, headers, status) => {
  expect((await app.request('/', { headers })).status).toBe(status);
});

test('the companion answers only behind the secret that stands in the page', async () => {
  const headers = { host: 'localhost:4100' };
  const html = await (await app.request('/', { headers })).text();
  const base = /"device":"([^"]+)"/.exec(html)?.[1];
  const relay = { 'x-relay': encodeURIComponent('{"url":"file:///etc/passwd","method":"GET"}') };
  expect((await app.request('/device/guess/http', { method: 'POST', headers })).status).toBe(403);
  expect((await app.request(`${base}/http`, { method: 'POST', headers: { ...headers, ...relay } })).status).toBe(502);
});
