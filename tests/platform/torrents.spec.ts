import { stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import WebTorrent, { type Torrent } from 'webtorrent';
import type { Device } from '../../src/dev/DevicePage';
import { expect, test } from '../kinzo';
import { addPictureClock, pictureTime } from '../pages/pictureClock';
import { open, seek } from '../pages/videoPage';

declare const device: Device;

test('a torrent plays while it downloads, from any position, and ends with its page', async ({
  page,
  browser,
  baseURL,
  films,
}) => {
  const film = join(films.folder, 'film.mp4');
  const sharer = new WebTorrent({ dht: false, lsd: false, utp: false });
  const { infoHash, bitfield, pieces } = await new Promise<Torrent>((resolve) =>
    sharer.seed(film, { announce: [] }, resolve),
  );
  // No peer has the film's eighth second. So the download never completes, and a seek past the gap must request data.
  bitfield.set(Math.floor(pieces.length * 0.38), false);
  const tracker = createServer((_request, response) => {
    const peer = Buffer.from([127, 0, 0, 1, sharer.torrentPort >> 8, sharer.torrentPort & 255]);
    response.end(Buffer.concat([Buffer.from('d8:intervali900e5:peers6:'), peer, Buffer.from('e')]));
  });
  await new Promise<void>((resolve) => tracker.listen(0, '127.0.0.1', resolve));
  const trackers = [`http://127.0.0.1:${(tracker.address() as AddressInfo).port}/announce`];

  await page.goto('/dev.html?page=device');
  await page.getByRole('heading', { name: 'Device' }).waitFor();
  const url = await page.evaluate(
    async (request) => {
      const engine = device.nativeModules.KinzoP2p!;
      await engine.start('balanced', 268_435_456);
      const { id } = JSON.parse(await engine.open(JSON.stringify(request)));
      for (;;) {
        const status = JSON.parse(await engine.status(id));
        if (status.phase === 'ready') return status.url as string;
        await new Promise((resolve) => setTimeout(resolve, 100));
      }
    },
    { info_hash: infoHash, file_idx: 0, file_name: null, trackers },
  );

  // A separate browser context, since Kinzo runs in only one tab of a browser.
  const player = await browser.newPage({ baseURL });
  await addPictureClock(player);
  await open(player, films, 'exo', '', { source: { uri: url } });
  await expect.poll(() => pictureTime(player)).toBeGreaterThan(0.2);
  expect(await page.evaluate(() => device.nativeModules.KinzoP2p!.cacheUsage())).toBeLessThan((await stat(film)).size);
  await seek(player, 16);
  await expect.poll(() => pictureTime(player)).toBeGreaterThan(15.9);

  await page.close();
  await expect.poll(async () => (await fetch(url)).status).toBe(404);
  await player.close();
  sharer.destroy();
  tracker.close();
});
