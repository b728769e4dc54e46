import { mkdirSync, rmSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';
import type { Vite, VitestPluginContext } from 'vitest/node';
import { textsToIds } from './scripts/texts/textIds.mjs';

/** Tests put their files into the runner's own folder, so that nothing stays of a run that was ended in the middle. */
const temporaryFiles: Vite.Plugin = {
  name: 'temporary-files',
  configureVitest({ project: { tmpDir } }: VitestPluginContext) {
    mkdirSync(tmpDir, { recursive: true });
    process.env.TMPDIR = tmpDir;
    process.once('exit', () => rmSync(tmpDir, { recursive: true, force: true }));
  },
};

export default defineConfig({
  plugins: [textsToIds(), temporaryFiles],
  define: { __DEV__: 'true', __APP_VERSION__: '"0.1.0"' },
  resolve: {
    alias: [
      { find: /^#\//, replacement: fileURLToPath(new URL('./src/', import.meta.url)) },
      // Not `src/platform/reactNative.ts` like the page, since that needs a browser.
      { find: /^react-native$/, replacement: 'react-native-web' },
    ],
  },
  test: {
    silent: 'passed-only',
    include: ['{src,device,backend,samples,server,scripts,tests}/**/*.test.ts'],
    // Long enough for a busy machine or disk. Only failures take this long.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
  },
});
