import { html } from 'hono/html';
import type { Addon } from './addons/protocol';
import type { SampleServers } from './servers/servers';
import { SAMPLE_PASSWORD } from './servers/state';

/** The page at the address that is printed on startup, with add-ons and media servers to try. */
export const frontPage = (
  origin: string,
  addons: Record<string, Addon>,
  servers?: SampleServers['addresses'],
) => html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width" />
      <title>Kinzo's samples</title>
      <style>
        body { font: 17px/1.5 system-ui, sans-serif; background: #101418; color: #e8edf2; margin: 0; }
        main { max-width: 34rem; margin: 8vh auto; padding: 0 1.5rem; }
        dt { font-weight: 600; margin-top: 1.5rem; }
        dd { margin: 0; color: #b6c2cd; }
        code { color: #8fd0ff; overflow-wrap: anywhere; user-select: all; }
      </style>
      <main>
        <h1>Samples</h1>
        <p>More add-ons to try. Copy a link, and add it under Addons in Kinzo.</p>
        <dl>
          ${Object.entries(addons).map(([path, addon]) => {
            const { name, description } = addon.manifest(origin);
            return html`<dt>${name}</dt>
              <dd>${description}</dd>
              <dd><code>${origin}/${path}/manifest.json</code></dd>`;
          })}
        </dl>
        <h2>Media servers</h2>
        <p>
          Kinzo finds them under Settings, Connections. Sign in as Guest, who has no password, or as Ada with the
          password <code>${SAMPLE_PASSWORD}</code>.
        </p>
        <dl>
          <dt>Jellyfin</dt>
          <dd><code>${servers?.jellyfin[0]}</code></dd>
          <dt>Emby</dt>
          <dd><code>${servers?.emby[0]}</code></dd>
        </dl>
      </main>
    </html>`;
