// The bundler's plugin that lets the code show texts as people read them, while the page works with their ids.
import { readEnglish, shownRows, textIds, withoutContext } from './catalogs.mjs';
import { accentMessage, overrideMessage } from './pseudoLocales.mjs';
import { MAY_HOLD_TEXTS, sourceFiles, textCalls, textsOf, withIds } from './textsInCode.mjs';

const ENGLISH = '\0virtual:catalogs/en';
const RULES = {
  [ENGLISH]: (text) => text,
  '\0virtual:catalogs/en-XA': accentMessage,
  '\0virtual:catalogs/ar-XB': overrideMessage,
};

/** The browser reads a long record faster as JSON. On the dev server the page's record takes in the new rows. */
const catalogModule = (rows) => `
const rows = JSON.parse(${JSON.stringify(JSON.stringify(rows))});
const catalog = import.meta.hot ? Object.assign(import.meta.hot.data.catalog ?? {}, rows) : rows;
if (import.meta.hot) {
  import.meta.hot.data.catalog = catalog;
  import.meta.hot.accept();
}
export default catalog;`;

/** Puts ids in the place of texts, and hands out the catalogues that are made from English. */
export function textsToIds() {
  const english = readEnglish();
  const idOf = textIds(english);
  const parsed = new Map();

  function callsIn(path, code) {
    const known = parsed.get(path);
    if (known?.code === code) return known.calls;
    let calls = [];
    try {
      calls = textCalls(code, path);
    } catch {
      // Whatever compiles the file next reports the syntax error.
    }
    parsed.set(path, { code, calls });
    return calls;
  }

  return {
    name: 'kinzo-texts-to-ids',
    enforce: 'pre',
    resolveId: { filter: { id: /^virtual:catalogs\// }, handler: (id) => `\0${id}` },
    load: {
      filter: { id: /virtual:catalogs\// },
      handler(id) {
        const texts = sourceFiles().flatMap(({ path, code }) => textsOf(callsIn(path, code)));
        const rows = shownRows(english, texts).map(([key, text]) => [key, RULES[id](withoutContext(text))]);
        return catalogModule(Object.fromEntries(rows));
      },
    },
    transform: {
      filter: { id: { include: /\.tsx?(\?|$)/, exclude: /node_modules/ }, code: MAY_HOLD_TEXTS },
      handler(code, id) {
        const calls = callsIn(id.split('?')[0], code);
        return calls.length > 0 ? { code: withIds(code, calls, idOf), map: null } : null;
      },
    },
    async hotUpdate({ file, modules, read }) {
      const before = parsed.get(file);
      const catalog = this.environment.moduleGraph.getModuleById(ENGLISH);
      if (!before || !catalog) return;
      const known = textsOf(before.calls);
      const hasNewText = textsOf(callsIn(file, await read())).some((text) => !known.includes(text));
      return hasNewText ? [...modules, catalog] : undefined;
    },
  };
}
