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

/**
 * The modules that a start loads one after the other, with the name of the file that holds what each of them needs and
 * none before it did. Left to itself the bundler makes a hundred small files of that.
 */
const START = Object.entries({
  'main.ts': 'store',
  'app/libraries.ts': 'libraries',
  'app/AppEntry.ts': 'defaults',
  'app/startApp.ts': 'app',
  'account/signIn/AuthScreen.tsx': 'app',
  'browse/home/HomeScreen.tsx': 'home',
}).map(([path, file]) => ({ module: here(`./src/${path}`), file }));

type ModuleGraph = { getModuleInfo(id: string): { importedIds: readonly string[] } | null };

function startFiles(): (id: string, graph: ModuleGraph) => string | undefined {
  const files = new Map<string, string>();
  return (id, graph) => {
    const claim = (module: string, file: string) => {
      for (const needed of graph.getModuleInfo(module)?.importedIds ?? []) {
        if (!files.has(needed)) {
          files.set(needed, file);
          claim(needed, file);
        }
      }
    };
    if (files.size === 0) for (const { module, file } of START) claim(module, file);
    return files.get(id);
  };
}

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
        for (const { module } of START.slice(1)) {
          const chunk = chunks.find(({ facadeModuleId }) => facadeModuleId === module);
          if (!chunk) throw new Error(`The start has no file of its own for ${module}`);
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

/** Has the browser compile the first screen's files whole on another thread, and not function by function as they run. */
function compileStartAhead(): Plugin {
  return {
    name: 'kinzo-compile-start-ahead',
    generateBundle: {
      // The hint counts only as a file's first line.
      order: 'post',
      handler(_options, bundle) {
        for (const file of Object.values(bundle)) {
          const isFirstScreen = file.type === 'chunk' && ['libraries', 'defaults', 'app'].includes(file.name);
          if (isFirstScreen) file.code = `//# allFunctionsCalledOnLoad\n${file.code}`;
        }
      },
    },
  };
}

const EXTENSIONS = ['.web.tsx', '.web.ts', '.web.js', '.tsx', '.ts', '.mjs', '.js', '.json'];

export default defineConfig(({ mode }) => ({
  plugins: [compileComponents(), react(), preloadStart(), compileStartAhead(), pseudoLocales()],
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
          includeDependenciesRecursively: false,
          groups: [{ name: startFiles() }],
        },
      },
    },
  },
}));
