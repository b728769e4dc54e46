/*
 * Answers image requests in the URL formats of several hosts by turning each URL into a file name
 * below one local folder. The routes differ only in how they get a title ID and a kind of picture
 * out of the URL. They all end in one function that reads the file and answers with the image or a
 * 404. Nothing is kept between requests.
 */
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { type Context, Hono } from 'hono';
import { libraryAt, STILL_COUNT } from './library/library';

export const PICTURES_FOLDER = fileURLToPath(new URL('./pictures/', import.meta.url));
/**
 * Not anchored, so `exec` can pick an ID out of a longer file name or path.
 */
const TITLE = /tt\d{7}/;

async function send(context: Context, file: string) {
  // Prevents access to other folders, since parts of the name come from the URL.
  if (file.includes('..')) return context.notFound();
  // A file that can't be read gives null, so an unknown title is a 404 and not a server error.
  const bytes = await readFile(PICTURES_FOLDER + file).catch(() => null);
  if (!bytes) return context.notFound();
  const type = file.endsWith('.svg') ? 'image/svg+xml' : 'image/webp';
  return context.body(new Uint8Array(bytes), 200, { 'content-type': type, 'cache-control': 'public, max-age=86400' });
}

/**
 * Simulates the image hosts, each with its own URL format. The images were drawn in advance (see art/) and are in
 * pictures/, in one folder per title. They are WebP files, whatever extension the URL has.
 */
export function pictureRoutes(): Hono {
  const app = new Hono();
  const isLarge = (size: string) => ['large', 'w1280', 'w1920', 'original'].includes(size);
  // Any size not in the list gets the small picture, so a new large size must be added above.
  const backdrop = (id: string, size: string) => `${id}/${isLarge(size) ? 'backdrop' : 'backdrop-small'}.webp`;

  app.get('/artwork/:kind/:size/:id/img', (context) => {
    const { kind, size, id } = context.req.param();
    if (!TITLE.test(id)) return context.notFound();
    if (kind === 'background') return send(context, backdrop(id, size));
    return ['poster', 'logo'].includes(kind) ? send(context, `${id}/${kind}.webp`) : context.notFound();
  });
  app.get('/episode-art/:id{tt\\d+}/:still{\\d+}/:size', (context) => {
    const { id, still } = context.req.param();
    // The remainder maps every episode number to one of the stills that exist, from 0 to
    // STILL_COUNT - 1.
    return send(context, `${id}/still-${Number(still) % STILL_COUNT}.webp`);
  });
  app.get('/kitsu/anime/poster_images/:id/medium.jpg', (context) => {
    const anime = libraryAt(Date.now()).find((title) => String(title.kitsuId) === context.req.param('id'));
    return anime ? send(context, `${anime.id}/poster.webp`) : context.notFound();
  });
  app.get('/tmdb/t/p/:size/:file', (context) => {
    const { size, file } = context.req.param();
    const [name = ''] = file.split('.');
    // Must come before the split below, which would take "person" for a title ID. Only the first
    // hyphen becomes a slash: "person-ann-lee" is read from person/ann-lee.webp.
    if (/^(person|studio|channel)-[a-z0-9-]+$/.test(name)) return send(context, `${name.replace('-', '/')}.webp`);
    const [id = '', kind] = name.split('-');
    if (!TITLE.test(id)) return context.notFound();
    return send(
      context,
      kind === 'backdrop' ? backdrop(id, size) : `${id}/${kind === 'portrait' ? kind : 'poster'}.webp`,
    );
  });
  app.get('/simkl/posters/:folder/:file', (context) => {
    const id = TITLE.exec(context.req.param('file'))?.[0];
    return id ? send(context, `${id}/poster.webp`) : context.notFound();
  });
  app.get('/imdb/*', (context) => {
    const id = TITLE.exec(context.req.path)?.[0];
    return id ? send(context, `${id}/poster.webp`) : context.notFound();
  });
  app.get('/video-site/vi/:key/mqdefault.jpg', (context) => {
    // The key has the form that the library response gives to trailers: "kz-9910001-1" leads to
    // the backdrop of tt9910001.
    const number = /^kz-(\d{7})-\d$/.exec(context.req.param('key'))?.[1];
    return number ? send(context, `tt${number}/backdrop-small.webp`) : context.notFound();
  });
  app.get('/logos/:name{[a-z]+\\.svg}', (context) => send(context, `logos/${context.req.param('name')}`));
  return app;
}
