// Bundles the page into the folder that is named. The bundler takes much memory, which goes with this process.
import { build } from 'vite';
import { root } from './processes.mjs';

try {
  await build({ root, logLevel: 'warn', build: { outDir: process.argv[2], emptyOutDir: false } });
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
