import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';
import { textsToIds } from './scripts/texts/textIds.mjs';

export default defineConfig({
  plugins: [textsToIds()],
  define: { __DEV__: 'true', __APP_VERSION__: '"0.1.0"' },
  resolve: { alias: [{ find: /^#\//, replacement: fileURLToPath(new URL('./src/', import.meta.url)) }] },
  test: {
    include: ['{src,device,backend,samples,server,scripts,tests}/**/*.test.ts'],
    // These only bound a failure: a busy machine or disk must not reach them.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 15_000 } },
  },
});
