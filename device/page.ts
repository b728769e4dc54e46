import { readFile } from 'node:fs/promises';
import { extname, resolve, sep } from 'node:path';
import type { HttpBindings } from '@hono/node-server';
import type { Context, Handler } from 'hono';
import { tryDecode } from 'hono/utils/url';
import { isFromOtherUser } from './owner';

const TYPES: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

/** All paths without a file are routes of the app. */
export const pageFileOf = (path: string) => (path === '/dev.html' ? 'dev.html' : 'index.html');

/** Responds with the page. `launch` contains the companion's secret, so only the companion's owner gets it. */
export async function respondWithPage(
  context: Context,
  html: string,
  launch: unknown,
  scriptSources = "'self'",
): Promise<Response> {
  const { incoming } = (context.env ?? {}) as Partial<HttpBindings>;
  if (incoming && (await isFromOtherUser(incoming.socket))) {
    return context.text('This Kinzo belongs to another user of this computer. Start one of your own.', 403);
  }
  const launchText = JSON.stringify(launch).replaceAll('<', '\\u003c');
  return context.html(
    html.replace(
      '<div id="root">',
      (root) => `<script type="application/json" id="launch">${launchText}</script>${root}`,
    ),
    200,
    {
      'cache-control': 'no-store',
      // Injected scripts must not run, since they would have the page's access to the companion.
      'content-security-policy': `script-src ${scriptSources}; object-src 'none'; base-uri 'none'; frame-ancestors 'none'`,
    },
  );
}

export function servePage(dist: string, launch: () => unknown): Handler {
  const root = resolve(dist);
  return async (context) => {
    // Unlike `decodeURIComponent` alone, `tryDecode` accepts a stray percent sign.
    const path = resolve(root, `.${tryDecode(context.req.path, decodeURIComponent)}`);
    const type = TYPES[extname(path)];
    if (type && path.startsWith(root + sep)) {
      const file = await readFile(path).catch(() => null);
      if (!file) return context.notFound();
      const kept = context.req.path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache';
      return context.body(file, 200, { 'content-type': type, 'cache-control': kept });
    }
    const html = (name: string) => readFile(resolve(root, name), 'utf8');
    // Most builds don't include "dev.html".
    const page = await html(pageFileOf(context.req.path)).catch(() => html('index.html'));
    return respondWithPage(context, page, launch());
  };
}
