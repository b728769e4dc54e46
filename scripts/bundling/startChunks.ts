import { join } from 'node:path';
import { normalizePath, type Plugin } from 'vite';
import { root } from '../processes.mjs';

/**
 * Modules in the order in which the app's start loads them, each with the name of a chunk. The chunk contains all
 * imports of the module that aren't in an earlier one. By default, the bundler would create a hundred small chunks.
 */
const START = Object.entries({
  'main.ts': 'store',
  'app/libraries.ts': 'libraries',
  'app/AppEntry.ts': 'defaults',
  'ui/dialogs/DialogProvider.tsx': 'controls',
  'ui/theme/ThemeProvider.tsx': 'controls',
  'account/pin/ParentalPinProvider.tsx': 'controls',
  'app/providers.tsx': 'providers',
  'app/startApp.ts': 'app',
  'account/signIn/AuthScreen.tsx': 'app',
  'browse/home/HomeScreen.tsx': 'home',
}).map(([path, chunk]) => {
  // The bundler uses forward slashes in module IDs on every system.
  return { module: normalizePath(join(root, 'src', path)), chunk };
});

/** Chunks that the first screen loads with `import()`. The other chunks that it needs are static imports of these. */
const DYNAMIC_CHUNKS = ['libraries', 'defaults', 'app'];
/**
 * Chunks to compile ahead, since most of their code runs during the start. "providers" isn't one of them: its compiled
 * code would only use memory, since it mostly runs later or never.
 */
const EAGER_CHUNKS = [...DYNAMIC_CHUNKS, 'controls'];

type ModuleGraph = { getModuleInfo(id: string): { importedIds: readonly string[] } | null };

export function startChunks(): (id: string, graph: ModuleGraph) => string | undefined {
  const chunks = new Map<string, string>();
  return (id, graph) => {
    const claim = (module: string, chunk: string) => {
      for (const needed of graph.getModuleInfo(module)?.importedIds ?? []) {
        if (!chunks.has(needed)) {
          chunks.set(needed, chunk);
          claim(needed, chunk);
        }
      }
    };
    if (chunks.size === 0) for (const { module, chunk } of START) claim(module, chunk);
    return chunks.get(id);
  };
}

/**
 * Preloads the start's chunks while the app's storage is still being opened. Omits Home, since a first visit begins on
 * another screen and would be delayed.
 */
export function preloadStart(): Plugin {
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
        for (const { module } of START.filter(({ chunk }) => DYNAMIC_CHUNKS.includes(chunk))) {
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

/**
 * Makes the browser compile the first screen's chunks completely on another thread, instead of each function when it
 * first runs.
 */
export function compileStartAhead(): Plugin {
  return {
    name: 'kinzo-compile-start-ahead',
    generateBundle: {
      // Runs after the other plugins, since the hint only works in the first line of a file.
      order: 'post',
      handler(_options, bundle) {
        for (const file of Object.values(bundle)) {
          const isWanted = file.type === 'chunk' && EAGER_CHUNKS.includes(file.name);
          if (isWanted) file.code = `//# allFunctionsCalledOnLoad\n${file.code}`;
        }
      },
    },
  };
}
