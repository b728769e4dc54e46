import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import type { Readable } from 'node:stream';
import { type Browser, createBrowser, end, type Send, start, until } from './driver';

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, 'close');
  return port;
}

/** A virtual display, which WebKitGTK's MiniBrowser needs to start. */
async function startScreen(xvfb: string) {
  const screen = spawn(xvfb, ['-displayfd', '3', '-screen', '0', '1280x1024x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const [number] = await once(screen.stdio[3] as Readable, 'data');
  return { screen, display: `:${String(number).trim()}` };
}

/** Safari's engine, in WebKitGTK's test browser. */
export async function startWebKit(program: string, xvfb: string, profile: string): Promise<Browser> {
  const { screen, display } = await startScreen(xvfb);
  const port = await freePort();
  const driver = start(program, [`--port=${port}`], {
    HOME: profile,
    XDG_CONFIG_HOME: profile,
    XDG_DATA_HOME: profile,
    XDG_CACHE_HOME: profile,
    TMPDIR: profile,
    DISPLAY: display,
    GDK_BACKEND: 'x11',
  });

  async function call(method: string, path: string, parameters?: object): Promise<unknown> {
    const response = await fetch(`http://127.0.0.1:${port}${path}`, {
      method,
      ...(method === 'POST' && { body: JSON.stringify(parameters ?? {}) }),
    });
    const { value } = (await response.json()) as { value: { error?: string; message?: string } | null };
    if (value?.error) throw new Error(`${path}: ${value.error} ${value.message}`);
    return value;
  }

  await until(() => call('GET', '/status'));
  const { sessionId } = (await call('POST', '/session', { capabilities: {} })) as { sessionId: string };
  const session = `/session/${sessionId}`;
  const send: Send = (command, parameters) => {
    const path = command.replace('element/', `element/${parameters?.id}/`);
    return call('POST', `${session}/${path}`, parameters);
  };
  return createBrowser(send, async () => {
    await call('DELETE', session);
    await end(driver);
    await end(screen);
  });
}
