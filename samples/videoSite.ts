import { Hono } from 'hono';
import { html } from 'hono/html';
import { playable } from './library/playables';

/**
 * Simulates YouTube's watch page. The trailer of a sample title is the film itself or the first episode. Any other
 * video comes from an add-on that the user has installed, and redirects to YouTube.
 */
export function videoSite(): Hono {
  return new Hono().get('/watch', (context) => {
    const key = context.req.query('v') ?? '';
    const id = `tt${/^kz-(\d{7})-\d$/.exec(key)?.[1]}`;
    const film = playable(`${id}:1:1`, Date.now());
    if (!film) return context.redirect(`https://www.youtube.com/watch?v=${encodeURIComponent(key)}`);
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
