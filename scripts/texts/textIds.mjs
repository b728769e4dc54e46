// Vite plugin that replaces the texts in the code with their IDs.
import { createTextIdLookup, readEnglish, shownRows, withoutContext } from './catalogs.mjs';
import { accentMessage, bidiMessage } from './pseudoLocales.mjs';
import { sourceFiles, TEXT_CALL_PATTERN, textCalls, textsOf, withIds } from './textsInCode.mjs';

const ENGLISH = '\0virtual:catalogs/en';
const RULES = {
  [ENGLISH]: (text) => text,
  '\0virtual:catalogs/en-XA': accentMessage,
  '\0virtual:catalogs/ar-XB': bidiMessage,
};

const NEW_TEXTS = 'kinzo:texts';

/** Code of a catalogue module. Contains the rows as JSON, which browsers parse faster than a large object literal. */
const catalogModule = (rows) => `
const catalog = JSON.parse(${JSON.stringify(JSON.stringify(rows))});
import.meta.hot?.on('${NEW_TEXTS}', (rows) => Object.assign(catalog, rows));
export default catalog;`;

/** Replaces texts with their IDs, and provides the English catalogue and the test languages generated from it. */
export function textsToIds() {
  const english = readEnglish();
  const idOf = createTextIdLookup(english);
  const parsed = new Map();
  /** The texts that the open page already has in its English catalogue. */
  let shown = new Set();

  function callsIn(path, code) {
    const known = parsed.get(path);
    if (known?.code === code) return known.calls;
    let calls = [];
    try {
      calls = textCalls(code, path);
    } catch {
      // Ignored: the compiler reports the syntax error.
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
        if (id === ENGLISH) shown = new Set(texts);
        const rows = shownRows(english, texts).map(([key, text]) => [key, RULES[id](withoutContext(text))]);
        // Sorted by text, since similar texts compress better side by side.
        rows.sort(([, one], [, other]) => (one < other ? -1 : 1));
        return catalogModule(Object.fromEntries(rows));
      },
    },
    transform: {
      filter: { id: { include: /\.tsx?(\?|$)/, exclude: /node_modules/ }, code: TEXT_CALL_PATTERN },
      handler(code, id) {
        const calls = callsIn(id.split('?')[0], code);
        return calls.length > 0 ? { code: withIds(code, calls, idOf), map: null } : null;
      },
    },
    /**
     * In development, sends new rows to the open page. Reloading the catalogue would also reload all modules that
     * import it.
     */
    async hotUpdate({ type, file, read }) {
      const catalog = this.environment.moduleGraph.getModuleById(ENGLISH);
      if (!catalog || type === 'delete' || !/\.tsx?$/.test(file)) return;
      const added = textsOf(callsIn(file, await read())).filter((text) => !shown.has(text));
      if (added.length === 0) return;
      for (const text of added) shown.add(text);
      this.environment.moduleGraph.invalidateModule(catalog);
      this.environment.hot.send(NEW_TEXTS, Object.fromEntries(added.map((text) => [idOf(text), withoutContext(text)])));
    },
  };
}
