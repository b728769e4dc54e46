// Bundles the page into the folder given as argument. A separate process, since the bundler needs much memory.
import { build } from 'vite';
import { root } from './processes.mjs';

try {
  await build({ root, logLevel: 'warn', build: { outDir: process.argv[2], emptyOutDir: false } });
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
