import { execFileSync } from 'node:child_process';
import { createReadStream, mkdtempSync, rmSync, statSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findProgram } from '../../server/findProgram.mjs';
import { startProcess } from '../processes.mjs';

const RUNS = 7;
const RELAYED_BYTES = 2 * 1024 ** 3;

async function host(response) {
  const server = createServer(response);
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return { address: `http://127.0.0.1:${server.address().port}`, close: () => server.close().closeAllConnections() };
}

/** Median time from setting a video view's source to its first frame on screen. */
export async function timeToFirstFrame(app, browser, engine, uri) {
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  await page.goto(`${app}/dev.html?page=video&engine=${engine}`);
  const times = [];
  for (let run = 0; run < RUNS; run++) {
    // Each run has its own view and URL. The first one is a warm-up.
    await page.getByLabel('Props').fill('{}');
    await page.getByRole('button', { name: 'Apply' }).click();
    await page.waitForTimeout(500);
    await page.getByLabel('Props').fill(JSON.stringify({ source: { uri: `${uri}?${run}` }, paused: run === 0 }));
    const time = await page.getByRole('button', { name: 'Apply' }).evaluate(async (button) => {
      const began = performance.now();
      button.click();
      let video = document.querySelector('video');
      while (!video?.src) {
        await new Promise(requestAnimationFrame);
        video = document.querySelector('video');
      }
      await new Promise((resolve) => video.requestVideoFrameCallback(resolve));
      return performance.now() - began;
    });
    if (run > 0) times.push(time);
  }
  await page.close();
  times.sort((a, b) => a - b);
  return times[times.length >> 1];
}

/** Measures the companion's memory while it relays a film of 2 GB. */
async function relayGrowth(dist) {
  const { child, ready, stop } = startProcess('device', { env: { KINZO_PORT: '0', KINZO_DIST: dist } });
  const { address } = await ready;
  const block = Buffer.alloc(1024 * 1024);
  const source = await host((_request, response) => {
    response.writeHead(200, { 'content-type': 'video/mp4', 'content-length': RELAYED_BYTES });
    let left = RELAYED_BYTES / block.length;
    const more = () => {
      while (left > 0) {
        left--;
        if (!response.write(block)) return response.once('drain', more);
      }
      response.end();
    };
    more();
  });
  try {
    const secret = /"device":"([^"]+)"/.exec(await (await fetch(address)).text())[1];
    const request = JSON.stringify({ url: `${source.address}/film.mp4`, headers: {} });
    const line = (await fetch(`${address}${secret}/films`, { method: 'POST', body: request })).body.getReader();
    const film = JSON.parse(new TextDecoder().decode((await line.read()).value).split('\n')[0]);
    const size = () => Number(execFileSync('ps', ['-o', 'rss=', '-p', String(child.pid)])) / 1024;
    const sizes = [];
    let read = 0;
    const began = performance.now();
    for await (const chunk of (await fetch(address + film.address)).body) {
      const step = Math.floor(read / (64 * 1024 * 1024));
      read += chunk.length;
      if (Math.floor(read / (64 * 1024 * 1024)) > step) sizes.push(size());
    }
    const seconds = (performance.now() - began) / 1000;
    // Ignores the growth in the first quarter, while the buffers fill.
    const settled = sizes.length >> 2;
    const growth = Math.max(...sizes.slice(settled)) - Math.max(...sizes.slice(0, settled));
    return { growth: Math.max(0, growth), largest: Math.max(...sizes), speed: read / 1024 ** 2 / seconds };
  } finally {
    await stop();
    source.close();
  }
}

export default async ({ app, browser, dist }) => {
  const folder = mkdtempSync(join(tmpdir(), 'kinzo-bench-film-'));
  const film = join(folder, 'film.mp4');
  const sources = ['-f', 'lavfi', '-i', 'testsrc2=s=1280x720:r=24:d=30', '-f', 'lavfi', '-i', 'sine=440:d=30'];
  const formats = ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];
  execFileSync(findProgram('ffmpeg'), ['-loglevel', 'error', ...sources, ...formats, '-movflags', '+faststart', film]);
  const { size } = statSync(film);
  const source = await host((request, response) => {
    const [, from = '0', to] = /bytes=(\d+)-(\d*)/.exec(request.headers.range ?? '') ?? [];
    const [start, end] = [Number(from), to ? Number(to) : size - 1];
    response.writeHead(request.headers.range ? 206 : 200, {
      'content-type': 'video/mp4',
      'accept-ranges': 'bytes',
      'content-length': end - start + 1,
      'content-range': `bytes ${start}-${end}/${size}`,
    });
    createReadStream(film, { start, end }).pipe(response);
  });
  try {
    const own = await timeToFirstFrame(app, browser, 'exo', `${source.address}/film.mp4`);
    const converted = await timeToFirstFrame(app, browser, 'mpv', `${source.address}/film.mp4`);
    const { growth, largest, speed } = await relayGrowth(dist);
    return [
      ["First picture of a film near by, the browser's own player", own, 'ms'],
      ['First picture of a film near by, through ffmpeg', converted, 'ms'],
      ['Companion relaying a film of 2 GB: largest memory', largest, 'MB'],
      ['Companion relaying a film of 2 GB: growth after the first quarter', growth, 'MB'],
      ['Companion relaying a film of 2 GB: speed', speed, 'MB/s'],
    ];
  } finally {
    source.close();
    rmSync(folder, { recursive: true, force: true });
  }
};
