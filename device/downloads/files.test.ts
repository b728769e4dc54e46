import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterAll, expect, test } from 'vitest';
import { startTestCompanion } from '../testCompanion';

const { home, ask, startHost, stop } = await startTestCompanion();
afterAll(stop);

test('a login page and a small answer that unpacks to a huge one leave no file', async () => {
  const host = await startHost(({ url = '' }, response) => {
    // Some hosts send pictures as "text/html" too.
    response.setHeader('content-type', 'text/html; charset=utf-8');
    if (url === '/0') return response.end('<p>Sign in');
    response.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync(Buffer.alloc(Number(url.slice(1)) * 2 ** 20)));
  });
  const fetchTo = (path: string, megabytes: number) =>
    ask('/downloads/files/fetch', { body: JSON.stringify({ path, url: `${host}/${megabytes}` }) });
  expect(await (await fetchTo('/downloads/poster.jpg', 1)).json()).toBe(200);
  expect(await (await fetchTo('/downloads/huge.jpg', 40)).json()).toEqual({
    message: 'The file operation failed: EFBIG',
  });
  expect((await fetchTo('/downloads/page.jpg', 0)).status).toBe(500);
  expect(await readdir(join(home, 'downloads'))).toEqual(['poster.jpg']);
});
