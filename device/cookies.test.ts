import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { Cookies } from './cookies';
import { fetchExternal } from './externalHttp';

const EXPIRED = 'Thu, 01-Jan-1970 00:00:01 GMT';

test('cookies are sent only to the origin that has set them, and only after it has refused a request', async () => {
  const received: string[] = [];
  const startHost = async (name: string) => {
    const server = createServer(({ url, headers: { cookie = 'none' } }, response) => {
      received.push(`${name}${url} ${cookie}`);
      if (url === '/sets') response.setHeader('set-cookie', ['a=1; Path=/', 'b=2', 'c=3']);
      if (url === '/deletes') response.setHeader('set-cookie', ['b=; Max-Age=0', `c=deleted; expires=${EXPIRED}`]);
      response.writeHead(url === '/refused' ? 403 : 200).end();
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void server.close());
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  };
  const [host, other] = [await startHost('host'), await startHost('other')];
  const cookies = new Cookies();
  const request = async (url: string, headers = {}) => (await fetchExternal({ url, headers, cookies })).body.resume();
  for (const path of ['/sets', '/deletes', '/open', '/refused', '/refused']) await request(host + path);
  await request(`${host}/refused`, { Cookie: 'own' });
  await request(`${other}/refused`);
  expect(received).toEqual([
    'host/sets none',
    'host/deletes none',
    'host/open none',
    'host/refused none',
    'host/refused a=1',
    'host/refused a=1',
    'host/refused own',
    'other/refused none',
  ]);
});
