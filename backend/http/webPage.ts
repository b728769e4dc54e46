import { html } from 'hono/html';

/** A web page outside the app, such as the one for choosing a new password. */
export const webPage = (site: string, title: string, content: unknown, note: string) => html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width" />
      <title>${title} · ${site}</title>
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
        <p><small>${note}</small></p>
      </main>
    </html>`;
