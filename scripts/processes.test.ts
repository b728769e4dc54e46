import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Hono } from 'hono';
import { afterAll, expect, test } from 'vitest';
import { serve } from '../server/serve';
import { startProcess } from './processes.mjs';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'kinzo-processes-')));
afterAll(() => rmSync(home, { recursive: true, force: true }));

test('a process whose parent ends before it is ready ends by itself', async () => {
  const companion = startProcess('device', { env: { KINZO_HOME: home, KINZO_PORT: '0' } });
  companion.child.disconnect();
  expect(await companion.ended).toBe(0);
});

test('a program that would continue for minutes ends with its parent', async () => {
  const endless = "console.log('runs'); setInterval(() => {}, 1000)";
  const script = `import { runProgram } from './scripts/processes.mjs';
    runProgram(process.execPath, ['-e', ${JSON.stringify(endless)}], { endsAtOnce: true });`;
  const starter = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(starter.stdout, 'data');
  starter.kill('SIGTERM');
  // Waits for both processes: the output closes when the last one that writes to it has ended.
  await once(starter, 'close');
});

test('a data folder that is not writable is reported in one sentence', async () => {
  const file = join(home, 'file');
  writeFileSync(file, '');
  const { ready } = startProcess('samples', { env: { KINZO_HOME: join(file, 'home'), KINZO_PORT: '0' } });
  await expect(ready).rejects.toThrow(/^Kinzo can't write to \S+\. Name another folder in KINZO_HOME\.$/);
});

test('if all ports that it tries are taken, a server uses any free one', async () => {
  const blockers = Array.from({ length: 51 }, () => createServer().on('error', () => {}));
  const listen = (server: (typeof blockers)[number], port: number) =>
    new Promise<number>((resolve) => {
      server.once('error', () => resolve(port));
      server.listen(port, '127.0.0.1', () => resolve((server.address() as AddressInfo).port));
    });
  const first = await listen(blockers[0]!, 0);
  await Promise.all(blockers.slice(1).map((server, index) => listen(server, first + 1 + index)));
  const served = await serve(new Hono(), first);
  expect(served.port < first || served.port > first + 50).toBe(true);
  for (const server of [served.server, ...blockers]) server.close();
});
