import { gzipSync } from 'node:zlib';
import { fetchChunkUrls } from '../build.mjs';

/**
 * Measures the total size of the files that a first visit loads from the companion, including Home's code. Text files
 * count with their compressed size.
 */
export default async ({ app, browser }) => {
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  const sizes = [];
  page.on('response', (response) => {
    if (!response.url().startsWith(app) || response.url().includes('/device/')) return;
    const isText = /javascript|css|html|json|svg/.test(response.headers()['content-type'] ?? '');
    sizes.push(response.body().then((body) => (isText ? gzipSync(body) : body).length));
  });
  const home = page.waitForResponse((await fetchChunkUrls(app)).get('home'));
  await page.goto(app, { waitUntil: 'networkidle' });
  await home;
  const total = (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
  await page.close();
  return [['First load, compressed', total / 1024, 'KB']];
};
