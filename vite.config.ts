import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { transformAsync } from '@babel/core';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import packageJson from './package.json' with { type: 'json' };
import { pseudoLocales } from './scripts/texts/pseudoLocales.mjs';

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/**
 * React Compiler and worklets work on the source as written, so they run before anything strips the types.
 * They take longer than all the rest of a build; a file that has not changed since is taken from the last one.
 */
function compileComponents(): Plugin {
  const kept = here('./node_modules/.cache/kinzo-components');
  const tools = readFileSync(here('./package-lock.json'));
  return {
    name: 'kinzo-compile-components',
    enforce: 'pre',
    transform: {
      filter: { id: { include: /\.tsx(\?|$)/, exclude: /node_modules/ } },
      async handler(code, id) {
        const filename = id.split('?')[0] ?? id;
        const place = join(kept, createHash('sha256').update(tools).update(filename).update(code).digest('hex'));
        const known = await readFile(place, 'utf8').catch(() => null);
        if (known) return JSON.parse(known);
        const result = await transformAsync(code, {
          filename,
          babelrc: false,
          configFile: false,
          sourceMaps: true,
          parserOpts: { plugins: ['typescript', 'jsx'] },
          plugins: ['babel-plugin-react-compiler', 'react-native-worklets/plugin'],
        });
        if (!result?.code) return null;
        const compiled = { code: result.code, map: result.map };
        await mkdir(kept, { recursive: true });
        // Written aside and then renamed: builds run side by side.
        await writeFile(`${place}.${process.pid}`, JSON.stringify(compiled));
        await rename(`${place}.${process.pid}`, place);
        return compiled;
      },
    },
  };
}

/** Modules that a start ends up with, whoever starts it. Each import of one after the other would cost a wait. */
const START = [
  'app/libraries.ts',
  'app/AppEntry.ts',
  'app/startApp.ts',
  'home/HomeScreen.tsx',
  'signIn/AuthScreen.tsx',
];

/** The browser fetches and compiles the start's files while the store is still being opened. */
function preloadStart(): Plugin {
  return {
    name: 'kinzo-preload-start',
    transformIndexHtml: {
      order: 'post',
      handler(_html, { bundle, filename }) {
        if (!bundle || !filename.endsWith('index.html')) return;
        const files = new Set<string>();
        const add = (file: string) => {
          const chunk = bundle[file];
          if (files.has(file) || chunk?.type !== 'chunk') return;
          files.add(file);
          chunk.imports.forEach(add);
        };
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
        for (const name of START) {
          const chunk = chunks.find(({ facadeModuleId }) => facadeModuleId?.endsWith(name));
          if (!chunk) throw new Error(`The start has no file of its own for ${name}`);
          add(chunk.fileName);
        }
        return [...files].map((file) => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', crossorigin: true, href: `/${file}` },
          injectTo: 'head',
        }));
      },
    },
  };
}

const EXTENSIONS = ['.web.tsx', '.web.ts', '.web.js', '.tsx', '.ts', '.mjs', '.js', '.json'];

export default defineConfig(({ mode }) => ({
  plugins: [compileComponents(), react(), preloadStart(), pseudoLocales()],
  define: {
    __DEV__: JSON.stringify(mode !== 'production'),
    global: 'globalThis',
    __APP_VERSION__: JSON.stringify(packageJson.version),
  },
  resolve: {
    extensions: EXTENSIONS,
    alias: [
      { find: /^#\//, replacement: here('./src/') },
      { find: /^react-native$/, replacement: here('./src/platform/reactNative.ts') },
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
    rolldownOptions: {
      checks: { pluginTimings: false },
      input: process.env.KINZO_DEV_PAGES ? ['index.html', 'dev.html'] : ['index.html'],
      output: {
        codeSplitting: {
          groups: [{ name: 'libraries', test: /node_modules[\\/](react|@react-|@legendapp|scheduler)/ }],
        },
      },
    },
  },
}));
