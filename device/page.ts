import { readFile } from 'node:fs/promises';
import { extname, resolve, sep } from 'node:path';
import type { Handler } from 'hono';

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

/** Serves the built page; any address without a file is the app itself, told how to reach the companion. */
export function servePage(dist: string, launch: () => unknown): Handler {
  const root = resolve(dist);
  return async (context) => {
    const path = resolve(root, `.${decodeURIComponent(context.req.path)}`);
    const type = TYPES[extname(path)];
    if (type && path.startsWith(root + sep)) {
      const file = await readFile(path).catch(() => null);
      if (!file) return context.notFound();
      const kept = context.req.path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache';
      return context.body(file, 200, { 'content-type': type, 'cache-control': kept });
    }
    const page = context.req.path === '/dev.html' ? 'dev.html' : 'index.html';
    const html = await readFile(resolve(root, page), 'utf8');
    const launchText = JSON.stringify(launch()).replaceAll('<', '\\u003c');
    return context.html(
      html.replace(
        '<div id="root">',
        (root) => `<script type="application/json" id="launch">${launchText}</script>${root}`,
      ),
      200,
      {
        'cache-control': 'no-store',
        // Script that came in with a foreign text must not run: what this page may ask for, it may ask for too.
        'content-security-policy': "script-src 'self'; object-src 'none'; base-uri 'none'; frame-ancestors 'none'",
      },
    );
  };
}
