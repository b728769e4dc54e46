import { join } from 'node:path';
import { normalizePath, type Plugin } from 'vite';
import { root } from '../processes.mjs';

/**
 * The modules that a start loads one after the other, with the name of the file that holds what each of them needs and
 * none before it did. Left to itself the bundler makes a hundred small files of that.
 */
const START = Object.entries({
  'main.ts': 'store',
  'app/libraries.ts': 'libraries',
  'app/AppEntry.ts': 'defaults',
  'ui/dialogs/DialogProvider.tsx': 'controls',
  'ui/theme/ThemeProvider.tsx': 'controls',
  'account/pin/ParentalPinProvider.tsx': 'controls',
  'app/providers.tsx': 'holders',
  'app/startApp.ts': 'app',
  'account/signIn/AuthScreen.tsx': 'app',
  'browse/home/HomeScreen.tsx': 'home',
}).map(([path, file]) => {
  // The bundler names modules with forward slashes on every system.
  return { module: normalizePath(join(root, 'src', path)), file };
});

/** The files that the first screen asks for with `import()`; the others come with them. */
const IMPORTED = ['libraries', 'defaults', 'app'];
/** The files of which a start runs much. The holders' rules mostly run later or never, and would only take up memory. */
const COMPILED_AHEAD = [...IMPORTED, 'controls'];

type ModuleGraph = { getModuleInfo(id: string): { importedIds: readonly string[] } | null };

export function startFiles(): (id: string, graph: ModuleGraph) => string | undefined {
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

/**
 * The browser fetches and compiles the start's files while the store is still being opened. Not Home's: a first visit
 * would wait for it, and begins on another screen.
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
        for (const { module } of START.filter(({ file }) => IMPORTED.includes(file))) {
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
export function compileStartAhead(): Plugin {
  return {
    name: 'kinzo-compile-start-ahead',
    generateBundle: {
      // The hint counts only as a file's first line.
      order: 'post',
      handler(_options, bundle) {
        for (const file of Object.values(bundle)) {
          const isWanted = file.type === 'chunk' && COMPILED_AHEAD.includes(file.name);
          if (isWanted) file.code = `//# allFunctionsCalledOnLoad\n${file.code}`;
        }
      },
    },
  };
}
