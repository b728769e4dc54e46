import { checkNode, findProgram, installPackages } from './prepare.mjs';

checkNode();
installPackages();

const { buildPage } = await import('./build.mjs');
const { startServices } = await import('./services.mjs');

await buildPage();
const kinzo = await startServices({
  log: (name, text) => {
    for (const line of text.trimEnd().split('\n')) console.log(`[${name}] ${line}`);
  },
});

console.log(`
  Kinzo           ${kinzo.app}
  account backend ${kinzo.backend}
  samples         ${kinzo.samples}

  Ctrl-C ends all of it.`);
if (!findProgram('ffmpeg')) console.log('  Without ffmpeg only films that the browser itself can play will play.');

let stopping = false;
const stop = async () => {
  if (stopping) return;
  stopping = true;
  await kinzo.stop();
  process.exit(0);
};
process.on('SIGINT', stop);
process.on('SIGTERM', stop);

const { name, code } = await kinzo.ended;
if (!stopping) {
  console.error(`${name} ended unexpectedly (${code}).`);
  stopping = true;
  await kinzo.stop();
  process.exit(1);
}
