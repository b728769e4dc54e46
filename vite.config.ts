import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import packageJson from './package.json' with { type: 'json' };
import { compileComponents } from './scripts/bundling/compileComponents.ts';
import { replaceRequires } from './scripts/bundling/replaceRequires.ts';
import { compileStartAhead, preloadStart, startChunks } from './scripts/bundling/startChunks.ts';
import { root } from './scripts/processes.mjs';
import { textsToIds } from './scripts/texts/textIds.mjs';

/** By content alone: ad blockers stop what is called "share", "analytics" or "tracker", and its screen would never load. */
const FILE_NAME = 'assets/[hash:12]';

const EXTENSIONS = ['.web.tsx', '.web.ts', '.web.js', '.tsx', '.ts', '.mjs', '.js', '.json'];

export default defineConfig(({ mode }) => ({
  plugins: [
    // Before all that compiles: it reads the code as written.
    textsToIds(),
    compileComponents(root),
    react(),
    replaceRequires(),
    preloadStart(),
    compileStartAhead(),
  ],
  define: {
    __DEV__: JSON.stringify(mode !== 'production'),
    global: 'globalThis',
    __APP_VERSION__: JSON.stringify(packageJson.version),
  },
  resolve: {
    extensions: EXTENSIONS,
    alias: [
      { find: /^#\//, replacement: `${join(root, 'src')}/` },
      { find: /^react-native$/, replacement: join(root, 'src/platform/reactNative.ts') },
      {
        find: '@react-native/assets-registry/registry',
        replacement: 'react-native-web/dist/modules/AssetRegistry',
      },
    ],
  },
  // `npm run dev` bundles the packages beforehand, and that step does not read `resolve`.
  optimizeDeps: { rolldownOptions: { resolve: { extensions: EXTENSIONS } } },
  build: {
    outDir: 'dist',
    emptyOutDir: true,
    chunkSizeWarningLimit: 3000,
    manifest: true,
    rolldownOptions: {
      checks: { pluginTimings: false },
      input: process.env.KINZO_DEV_PAGES ? ['index.html', 'dev.html'] : ['index.html'],
      output: {
        hashCharacters: 'hex',
        entryFileNames: `${FILE_NAME}.js`,
        chunkFileNames: `${FILE_NAME}.js`,
        assetFileNames: `${FILE_NAME}[extname]`,
        codeSplitting: {
          includeDependenciesRecursively: false,
          groups: [{ name: startChunks() }],
        },
      },
    },
  },
}));
