import { Hono } from 'hono';
import { html } from 'hono/html';
import type { Tracker } from './tracker';

export const siteOf = (origin: string, id: string) => `${origin}/sites/${id}/`;

/** The tracker's own web pages, as far as the app sends people there: to approve Kinzo, and to look at a title or account. */
export function trackerSite(tracker: Tracker) {
  const { id, name } = tracker.kind;
  const page = (title: string, content: unknown) => html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width" />
      <title>${title} · ${name}</title>
      <style>
        body { font: 17px/1.5 system-ui, sans-serif; background: #101418; color: #e8edf2; margin: 0; }
        main { max-width: 24rem; margin: 12vh auto; padding: 0 1.5rem; }
        label { display: block; margin: 1rem 0; }
        input { font: inherit; width: 100%; box-sizing: border-box; padding: 0.6rem 0.8rem; margin-top: 0.3rem;
          border: 1px solid #3a4652; border-radius: 0.6rem; background: #182027; color: inherit; }
        button { font: inherit; font-weight: 600; width: 100%; padding: 0.7rem; border: 0; border-radius: 0.6rem;
          background: #4fb3ff; color: #08121a; cursor: pointer; }
        [role='alert'] { color: #ffc47a; }
        [role='alert']:empty { display: none; }
        small { color: #93a1ae; }
      </style>
      <main>
        <h1>${title}</h1>
        ${content}
        <p><small>A stand-in for ${name} on this computer. Nothing leaves it.</small></p>
      </main>
    </html>`;

  const approval = (field: unknown, note = '') =>
    page(
      'Connect Kinzo',
      html`<p>Kinzo would like to see your lists and what you watched, and to add to them.</p>
        <p role="alert">${note}</p>
        <form method="post" action="/sites/${id}/approve">
          ${field}
          <label>User name <input name="username" value="sample-viewer" required maxlength="40" /></label>
          <button>Allow</button>
        </form>`,
    );
  const codeField = html`<label>Code <input name="code" required autofocus autocomplete="off" /></label>`;

  const site = new Hono();
  site.get('/pin', (context) => context.html(approval(codeField)));
  site.get('/authorize', (context) => {
    const request = context.req.query('request') ?? '';
    if (!tracker.isAsking(request)) return context.html(page('This link has expired', 'Start again in Kinzo.'), 410);
    return context.html(approval(html`<input type="hidden" name="code" value="${request}" />`));
  });
  site.post('/approve', async (context) => {
    const { code, username } = await context.req.parseBody();
    const isKnown = tracker.approve(String(code ?? ''), String(username || 'sample-viewer').slice(0, 40));
    if (!isKnown)
      return context.html(approval(codeField, 'Nobody waits for that code. Check it, or ask for a new one.'), 400);
    return context.html(page('Connected', 'You can close this page and go back to Kinzo.'));
  });
  site.get('/title/:imdbId', async (context) => {
    const title = await tracker.titleName(context.req.param('imdbId'));
    return context.html(page(title ?? 'Unknown title', `This is where ${name} would tell more about it.`));
  });
  site.get('/:username?', (context) =>
    context.html(page(context.req.param('username') ?? name, 'This is where the lists would be.')),
  );
  return site;
}
