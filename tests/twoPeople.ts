import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Browser, Page } from '@playwright/test';
import { startProcess } from '../scripts/processes.mjs';
import { type AccountDevice, backendClient } from './backend';
import { startCompanion } from './hosts/ownCompanion';
import { test as base, type World } from './kinzo';
import { signIn } from './pages/enter';

const LOGIN_PAGE = '<!doctype html><title>Hotel Wi-Fi</title><p>Please sign in to use the internet.';

/** Responds to every request with a login page, like a captive portal. */
function sendLoginPage(near: Socket, noteRequest: (line: string) => void): void {
  near.on('error', () => {});
  near.once('data', (data) => {
    noteRequest(String(data).split(' HTTP/', 1)[0]!);
    const head = `content-type: text/html\r\ncontent-length: ${LOGIN_PAGE.length}\r\nconnection: close`;
    near.end(`HTTP/1.1 200 OK\r\n${head}\r\n\r\n${LOGIN_PAGE}`);
  });
}

/** On a slow line, connections take turns after each packet. */
const PACKET_BYTES = 1500;

/** A computer's network connection, which can be slow, cut, or blocked by a login page. */
function openLine(delayMs = 0) {
  let bytesPerMs = Number.POSITIVE_INFINITY;
  const open = new Set<Socket>();
  const servers: Server[] = [];
  /** Requests that got the login page, as "GET /path". */
  const intercepted: string[] = [];
  let state: 'open' | 'cut' | 'wantsLogin' = 'open';
  /** The time at which all data sent so far in each direction will have arrived. */
  const freeAt = { up: 0, down: 0 };
  async function pace(direction: keyof typeof freeAt, bytes: number): Promise<void> {
    const now = performance.now();
    // Allows up to 200 ms of catching up, so that late timers don't slow the line down.
    freeAt[direction] = Math.max(now - 200, freeAt[direction]) + bytes / bytesPerMs;
    if (freeAt[direction] > now) await wait(freeAt[direction] - now);
  }
  async function carry(from: Socket, to: Socket, direction: keyof typeof freeAt): Promise<void> {
    for await (const data of from as AsyncIterable<Buffer>) {
      const size = bytesPerMs === Number.POSITIVE_INFINITY ? data.length : PACKET_BYTES;
      for (let sent = 0; sent < data.length; sent += size) {
        const packet = data.subarray(sent, sent + size);
        await pace(direction, packet.length);
        setTimeout(() => to.write(packet), delayMs);
      }
    }
  }
  const forward = (from: Socket, to: Socket, direction: keyof typeof freeAt) => {
    open.add(from.setNoDelay());
    from.on('error', () => to.destroy());
    from.on('close', () => open.delete(from));
    carry(from, to, direction)
      .catch(() => {})
      .finally(() => setTimeout(() => to.end(), delayMs));
  };
  const close = (next: typeof state) => {
    state = next;
    for (const socket of open) socket.destroy();
  };
  return {
    intercepted,
    /** Forwards a local port to a server. Returns the address to use instead. */
    async leadTo(port: () => number): Promise<string> {
      const server = createServer((near) => {
        if (state === 'cut') return near.destroy();
        if (state === 'wantsLogin') return sendLoginPage(near, (line) => intercepted.push(line));
        const far = connect(port(), '127.0.0.1');
        forward(near, far, 'up');
        forward(far, near, 'down');
      });
      servers.push(server);
      await once(server.listen(0, '127.0.0.1'), 'listening');
      return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    },
    /** Limits the bandwidth in each direction, shared by all connections. */
    slowDown(to: { kbitsPerS: number; delayMs: number }) {
      bytesPerMs = to.kbitsPerS / 8;
      delayMs = to.delayMs;
    },
    cut: () => close('cut'),
    wantLogin: () => close('wantsLogin'),
    mend() {
      state = 'open';
    },
    end() {
      close('cut');
      for (const server of servers) server.close();
    },
  };
}

const portOf = (address: string) => Number(new URL(address).port);

export interface Person {
  page: Page;
  account: AccountDevice;
  line: ReturnType<typeof openLine>;
  /** Uncaught and logged errors, except failed requests. */
  errors: string[];
}

interface Wanted {
  viewport?: { width: number; height: number };
  clockAheadMs?: number;
  /** Network delay in each direction. */
  delayMs?: number;
  /** An existing account, for a second computer of the same person. */
  account?: AccountDevice;
  /** Whether the samples are reached over the same line as the backend. */
  hasOneLine?: boolean;
}

export type Viewer = Pick<Person, 'page' | 'account'>;

export async function befriend({ account: one }: Viewer, { account: other }: Viewer): Promise<void> {
  await one.request('POST', '/friends/request', { username: other.user.username });
  await other.request('POST', '/friends/request', { username: one.user.username });
}

export type People = Awaited<ReturnType<typeof gatherPeople>>;

/** Starts one backend that keeps its data, and a companion for each person. */
export async function gatherPeople(browser: Browser, world: World, env: Record<string, string> = {}) {
  const home = await mkdtemp(join(tmpdir(), 'kinzo-people-'));
  const ends: (() => unknown)[] = [];
  const stop = async (child: ChildProcess) => child.exitCode === null && child.kill() && (await once(child, 'exit'));

  async function startBackend() {
    const own = { KINZO_HOME: home, KINZO_TEST: '1', KINZO_PORT: '0', SAMPLES_URL: world.samples };
    const { child, ready } = startProcess('backend', { env: own, flags: ['--keep'] });
    const { address } = await ready;
    port = portOf(address);
    return { child, client: backendClient(address) };
  }
  // Not awaited, so that the companions can start in parallel.
  let port = 0;
  let backend = startBackend();

  async function arrive(
    username: string,
    { viewport, clockAheadMs, delayMs, account: givenAccount, hasOneLine }: Wanted = {},
  ): Promise<Person> {
    const line = openLine(delayMs);
    const samples = hasOneLine ? await line.leadTo(() => portOf(world.samples)) : world.samples;
    const launchSettings = JSON.parse(world.launchSettings.replaceAll(world.samples, samples));
    const KINZO_LAUNCH_SETTINGS = JSON.stringify({ ...launchSettings, API_BASE_URL: await line.leadTo(() => port) });
    const own = { KINZO_HOME: join(home, username), KINZO_TEST: '1', KINZO_PORT: '0', KINZO_LAUNCH_SETTINGS };
    const [companion, account] = await Promise.all([
      startCompanion({ ...own, ...env }),
      givenAccount ?? backend.then(({ client }) => client.createAccount({ username })),
    ]);
    const context = await browser.newContext({ baseURL: companion.address, ...(viewport && { viewport }) });
    ends.push(async () => {
      await context.close();
      line.end();
      await stop(companion.child);
    });

    const page = await context.newPage();
    if (clockAheadMs) await page.addInitScript(`{ const { now } = Date; Date.now = () => now() + ${clockAheadMs}; }`);
    const errors: string[] = [];
    page.on('pageerror', (error) => errors.push(error.message));
    page.on('console', (message) => {
      if (message.type() === 'error' && !/Failed to load|WebSocket/.test(message.text())) errors.push(message.text());
      if (process.env.KINZO_LOG) console.log(`[${username}] ${message.text()}`);
    });
    await signIn(page, account);
    return { page, account, line, errors };
  }

  return {
    arrive,
    /** Creates an account for a person without a page. */
    createAccount: async () => (await backend).client.createAccount(),
    async restartBackend() {
      await stop((await backend).child);
      backend = startBackend();
      await backend;
    },
    async close() {
      await Promise.all(ends.map((end) => end()));
      await stop((await backend).child);
      await rm(home, { recursive: true, force: true });
    },
  };
}

export const test = base.extend<{ people: People }>({
  people: async ({ browser, world }, use) => {
    const people = await gatherPeople(browser, world);
    await use(people);
    await people.close();
  },
});
