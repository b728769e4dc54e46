import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { html, raw } from 'hono/html';
import { appIconArt, wordmarkArt } from '../../src/assets/brandArt';

/** The app's default theme. The theme's own module can't be imported, since it needs the app's translations. */
const COLORS = {
  background0: '#05080f',
  surface1: '#121b28',
  surface2: '#182537',
  primary: '#00e5ff',
  secondary: '#3b82f6',
  onPrimary: '#041014',
  focus: '#7befff',
};

const FONT = '@fontsource-variable/figtree/files/figtree-latin-wght-normal.woff2';
const font = readFileSync(createRequire(import.meta.url).resolve(FONT), 'base64');

const toImageUrl = (svg: string) => `data:image/svg+xml,${encodeURIComponent(svg)}`;

interface Site {
  name: string;
  logo?: unknown;
  icon?: string;
}

export const KINZO: Site = {
  name: 'Kinzo',
  logo: html`<img src="${toImageUrl(wordmarkArt(COLORS))}" alt="Kinzo" height="52" />`,
  icon: toImageUrl(appIconArt(COLORS)),
};

const glow = (color: string, place: string) =>
  `radial-gradient(circle ${place}, ${color}10, ${color}04 70%, transparent)`;

const style = `
  @font-face { font-family: Figtree; font-weight: 300 900; src: url(data:font/woff2;base64,${font}) format("woff2"); }
  * { box-sizing: border-box; }
  body { display: grid; align-items: center; min-height: 100vh; min-height: 100dvh; margin: 0; padding: 28px;
    color-scheme: dark; color: #a4a7ad; font: 16px/1.5 Figtree, system-ui, sans-serif; text-align: center;
    text-wrap: pretty; background: fixed ${glow(COLORS.primary, '62.5vw at 75vw 19vw')},
    fixed ${glow(COLORS.secondary, '52.5vw at 8vw calc(45vh + 52.5vw)')}, ${COLORS.background0}; }
  main { width: 100%; max-width: 480px; margin: auto; }
  img { display: block; margin: auto; }
  h1 { margin: 36px 0 20px; color: #eeeeef; font-size: 28px; line-height: 34px; font-weight: 800; }
  p { margin: 20px 0; overflow-wrap: anywhere; }
  label { display: block; margin-bottom: 12px; font-size: 14px; font-weight: 600; text-align: start; }
  input { display: block; width: 100%; height: 52px; margin-top: 6px; padding: 0 16px; outline: 0; font: inherit;
    font-size: 16px; font-weight: 400; color: #eeeeef; background: ${COLORS.surface1};
    border: 1.5px solid rgb(255 255 255 / 8%); border-radius: 14px; }
  input:focus { border-color: ${COLORS.primary}; }
  button { width: 100%; height: 52px; margin-top: 8px; border: 0; border-radius: 26px; cursor: pointer; font: inherit;
    font-size: 15px; font-weight: 800; color: ${COLORS.onPrimary}; background: ${COLORS.primary}; }
  button:hover { background: ${COLORS.focus}; }
  button:focus-visible { outline: 2px solid ${COLORS.focus}; outline-offset: 3px; }
  [role="alert"] { padding: 12px 14px; border-radius: 14px; font-size: 14px; font-weight: 500; text-align: start;
    color: #fca5a5; background: rgb(239 68 68 / 14%); }
  [role="alert"]:empty { display: none; }
  small { font-size: 13px; }
`;

/**
 * A web page outside the app, such as the one for choosing a new password. It looks like the app's sign-in screen, and
 * needs no scripts and no other files.
 */
export const webPage = (
  { name, logo, icon = 'data:,' }: Site,
  title: string,
  content: unknown,
  note: string,
) => html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width" />
      <title>${title} · ${name}</title>
      <link rel="icon" href="${icon}" />
      <style>${raw(style)}</style>
      <main>
        ${logo}
        <h1>${title}</h1>
        ${content}
        <p><small>${note}</small></p>
      </main>
    </html>`;
