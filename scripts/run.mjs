// Builds the page, starts everything that Kinzo consists of, and ends all of it on Ctrl-C.

import { findProgram } from '../server/findProgram.mjs';
import { buildPage } from './build.mjs';
import { giveUp } from './prepare.mjs';
import { startServices } from './services.mjs';

const USUAL_PORT = process.env.KINZO_PORT || '4100';

// Ctrl-C may come while something is still starting.
const ending = new AbortController();
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => ending.abort());

await buildPage(process.env.KINZO_DIST).catch((error) => giveUp(`The page could not be built.\n${error.message}`));
const kinzo = await startServices({
  signal: ending.signal,
  log: (name, text) => {
    for (const line of text.trimEnd().split('\n')) console.log(`[${name}] ${line}`);
  },
}).catch((error) => (ending.signal.aborted ? process.exit(0) : giveUp(`Kinzo could not start: ${error.message}.`)));

console.log(`
  Kinzo            ${kinzo.app}
  account backend  ${kinzo.backend}
  samples          ${kinzo.samples}
`);
if (!kinzo.app.endsWith(`:${USUAL_PORT}`)) {
  console.log(
    `  Port ${USUAL_PORT} is taken. What you saved in the browser belongs to that address and is not seen here.`,
  );
}
if (!findProgram('ffmpeg')) console.log('  Without ffmpeg, only films that the browser itself can play will play.');
console.log('  Ctrl-C ends all of it.');

const lost = await kinzo.ended;
if (!ending.signal.aborted) console.error(`${lost.name} ended unexpectedly (${lost.code}).`);
await kinzo.stop();
process.exit(ending.signal.aborted ? 0 : 1);
