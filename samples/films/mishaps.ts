import { Hono } from 'hono';

/** The URLs of the sources in the "Mishaps" add-on. */
export function mishapRoutes(): Hono {
  const app = new Hono();
  app.get('/gone/*', (context) => context.text('Gone', 404));
  app.get('/busy/*', (context) => context.text('Busy', 503, { 'retry-after': '2' }));
  app.get('/page/*', (context) => context.html('<!doctype html><title>Sign in</title><p>Please sign in to watch.'));
  app.get('/silent/*', () => new Promise<Response>(() => {}));
  app.get('/broken-off/*', () => {
    // The start of an MP4 file, which breaks off long before its declared length.
    const beginning = new Uint8Array([0, 0, 0, 24, 0x66, 0x74, 0x79, 0x70, 0x69, 0x73, 0x6f, 0x6d, 0, 0, 2, 0]);
    const body = new ReadableStream({
      start(stream) {
        stream.enqueue(beginning);
        setTimeout(() => stream.error(new Error('broken off')), 500);
      },
    });
    return new Response(body, { headers: { 'content-type': 'video/mp4', 'content-length': '90000000' } });
  });
  return app;
}
