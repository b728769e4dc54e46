import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { libraryAnswer } from './libraryAnswer';

/** The samples: add-ons, pictures and films of an invented library, reached over HTTP as those of strangers would be. */
export function createSamples(): Hono {
  const app = new Hono();
  app.use(cors());
  app.get('/library.json', (context) => context.json(libraryAnswer(new URL(context.req.url).origin, Date.now())));
  return app;
}
