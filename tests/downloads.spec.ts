import { createReadStream } from 'node:fs';
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import type { Page } from '@playwright/test';
import type { Device } from '../src/dev/DevicePage';
import { expect, test } from './films';
import { startCompanion } from './ownCompanion';
import { open, pictureTime, teachClock } from './videoPage';

const POSTER = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

declare const device: Device;
declare global {
  /** What the download's handlers heard, oldest first. */
  var heard: string[];
}

/** Follows the download that the page finds, as the app does after a start. */
const adopt = (page: Page) =>
  page.evaluate(async () => {
    const [task] = await device.downloadEngine.listTasks();
    globalThis.heard = [`${task?.state} ${task?.metadata.title}`];
    task?.attach({
      begin: () => {},
      progress: () => {},
      done: (location, received, total) => heard.push(`done ${location} ${received === total}`),
      error: (text) => heard.push(text),
    });
  });
const heardBy = (page: Page) => page.evaluate(() => globalThis.heard);

test('a download outlives its page and the companion, and then plays with its poster', async ({ page, films }) => {
  const film = join(films.folder, 'film.mp4');
  const { size } = await stat(film);
  const half = Math.floor(size / 2);
  let letGo = () => {};
  const held = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  const host = createServer((request, answer) => {
    if (request.url === '/poster.png') return void answer.end(Buffer.from(POSTER, 'base64'));
    const start = Number(/bytes=(\d+)/.exec(request.headers.range ?? '')?.[1] ?? 0);
    answer.writeHead(start ? 206 : 200, {
      etag: '"film"',
      'content-length': size - start,
      ...(start && { 'content-range': `bytes ${start}-${size - 1}/${size}` }),
    });
    const parts = async function* () {
      if (start < half) yield* createReadStream(film, { start, end: half - 1 });
      await held;
      yield* createReadStream(film, { start: Math.max(start, half) });
    };
    Readable.from(parts()).pipe(answer);
  });
  await new Promise<void>((resolve) => host.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
  const home = await mkdtemp(join(tmpdir(), 'kinzo-kept-'));
  const first = await startCompanion({ KINZO_HOME: home, KINZO_PORT: '0' });
  await page.goto(`${first.address}/dev.html?page=device`);
  const isThere = () => page.getByRole('heading', { name: 'Device' }).waitFor();
  await isThere();

  const begun = await page.evaluate(async (address) => {
    const { createTask, documentsFolder, configure } = device.downloadEngine;
    configure({ progressEveryMs: 100, logging: false, notifications: null });
    const task = createTask({
      id: 'tt1::',
      url: address,
      path: `${documentsFolder}/kinzo-downloads/tt1__.mp4`,
      allowMetered: true,
      allowRoaming: true,
      metadata: { title: 'Film' },
      groupId: 'tt1',
      groupName: 'Film',
    });
    return new Promise<number[]>((resolve) => {
      let expected = 0;
      task.attach({
        begin: (bytes) => {
          expected = bytes;
        },
        progress: (received, total) => received >= Math.floor(total / 2) && resolve([received, expected]),
        done: () => resolve([]),
        error: () => resolve([]),
      });
      task.start();
    });
  }, `${address}/film.mp4`);
  expect(begun).toEqual([half, size]);

  await page.reload();
  await isThere();
  await adopt(page);
  first.child.kill('SIGKILL');
  const second = await startCompanion({ KINZO_HOME: home, KINZO_PORT: new URL(first.address).port });
  letGo();
  await expect.poll(() => heardBy(page)).toEqual(['RUNNING Film', 'done /downloads/kinzo-downloads/tt1__.mp4 true']);

  const width = await page.evaluate(async (address) => {
    const { deviceFiles, pictureAddress } = device;
    const poster = 'file:///downloads/kinzo-downloads/art/tt1.png';
    await deviceFiles.makeFolder('/downloads/kinzo-downloads/art');
    await deviceFiles.fetch(address, poster);
    const picture = new Image();
    picture.src = pictureAddress(poster);
    await picture.decode();
    return picture.naturalWidth;
  }, `${address}/poster.png`);
  expect(width).toBe(1);

  host.closeAllConnections();
  host.close();
  await teachClock(page);
  const source = { uri: 'file:///downloads/kinzo-downloads/tt1__.mp4' };
  await open(page, films, 'exo', '', { source }, second.address);
  await expect.poll(() => pictureTime(page)).toBeGreaterThan(0.5);
  second.child.kill();
  await rm(home, { recursive: true, force: true });
});
