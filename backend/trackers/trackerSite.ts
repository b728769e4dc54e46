import { Hono } from 'hono';
import { html } from 'hono/html';
import * as v from 'valibot';
import { readForm, Text } from '../http/body';
import { webPage } from '../http/webPage';
import type { Tracker } from './tracker';

export const trackerSiteUrl = (origin: string, id: string) => `${origin}/sites/${id}/`;

/** The simulated tracker's web pages, for approving Kinzo and for viewing a title or account. */
export function trackerSite(tracker: Tracker) {
  const { id, name } = tracker.kind;
  const page = (title: string, content: unknown) =>
    webPage({ name }, title, content, `A stand-in for ${name} on this computer. Nothing leaves it.`);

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
    const { code, username } = await readForm(context, v.object({ code: Text, username: Text }));
    const isKnown = tracker.approve(code, (username || 'sample-viewer').slice(0, 40));
    if (!isKnown)
      return context.html(approval(codeField, 'Nobody waits for that code. Check it, or ask for a new one.'), 400);
    return context.html(page('Connected', 'You can close this page and go back to Kinzo.'));
  });
  site.get('/title/:imdbId', async (context) => {
    const title = await tracker.titleName(context.req.param('imdbId'));
    return context.html(page(title ?? 'Unknown title', `This is where ${name} would tell more about it.`));
  });
  // `{.*}` also matches an empty name: the site's own URL ends with a slash.
  site.get('/:username{.*}?', (context) =>
    context.html(page(context.req.param('username') || name, 'This is where the lists would be.')),
  );
  return site;
}
