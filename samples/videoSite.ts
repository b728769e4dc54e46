import { Hono } from 'hono';
import { html } from 'hono/html';
import { playable } from './library/playables';

/** Stands for the video site's watch page. A title's trailer is its film, or its first episode. */
export function videoSite(): Hono {
  return new Hono().get('/watch', (context) => {
    const id = `tt${/^kz-(\d{7})-\d$/.exec(context.req.query('v') ?? '')?.[1]}`;
    const film = playable(`${id}:1:1`, Date.now());
    if (!film) return context.notFound();
    return context.html(html`<!doctype html>
      <html lang="en">
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width" />
        <title>${film.title.name}: trailer</title>
        <style>
          body { margin: 0; background: #000; }
          video { display: block; width: 100vw; height: 100vh; }
        </style>
        <video src="/films/${film.key}/trailer.mp4" poster="/artwork/background/large/${id}/img" controls autoplay></video>
      </html>`);
  });
}
