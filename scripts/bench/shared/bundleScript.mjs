import { join } from 'node:path';
import { build } from 'vite';
import { root } from '../../prepare.mjs';
import { textsToIds } from '../../texts/textIds.mjs';

/** Bundles a single module as a script for an empty page. Its exports are in the global variable `name`. */
export async function bundleScript(file, name) {
  const lib = { entry: join(root, file), formats: ['iife'], name };
  const resolve = { alias: { '#': join(root, 'src') } };
  const define = { 'process.env.NODE_ENV': '"production"', __APP_VERSION__: '"bench"', __DEV__: 'false' };
  const [{ output }] = await build({
    configFile: false,
    plugins: [textsToIds()],
    logLevel: 'error',
    resolve,
    define,
    build: { lib, write: false },
  });
  return output[0].code;
}
