import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { Server } from 'node:http';
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import type { Handler } from 'hono';
import { createServer, type ViteDevServer } from 'vite';
import { pageFileOf, respondWithPage } from './page';

/** Serves the page from its sources for `npm run dev`, with hot reloading. */
export function serveVitePage(launch: () => unknown): Handler {
  const cspNonce = randomUUID();
  let starting: Promise<ViteDevServer> | undefined;
  return async (context) => {
    const { incoming, outgoing } = context.env as HttpBindings;
    const { server } = incoming.socket as unknown as { server: Server };
    starting ??= createServer({
      appType: 'custom',
      html: { cspNonce },
      server: { middlewareMode: true, hmr: { server } },
    });
    const vite = await starting;
    const isAnswered = await new Promise<boolean>((resolve) => {
      outgoing.once('close', () => resolve(true));
      vite.middlewares(incoming, outgoing, () => resolve(false));
    });
    if (isAnswered) return RESPONSE_ALREADY_SENT;
    const file = pageFileOf(context.req.path);
    const html = await vite.transformIndexHtml(`/${file}`, await readFile(file, 'utf8'));
    return respondWithPage(context, html, launch(), `'self' 'nonce-${cspNonce}'`);
  };
}
