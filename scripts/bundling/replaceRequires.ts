import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Plugin } from 'vite';

/** Keyed by the variable in which gesture-handler stores the library. */
const OPTIONAL_LIBRARIES = { Worklets: 'react-native-worklets', Reanimated: 'react-native-reanimated' };

function replaceRequire(code: string, module: string, value: string): string {
  const call = `require('${module}')`;
  if (!code.includes(call)) throw new Error(`${call} is no longer where it was`);
  return code.replace(call, value);
}

/** Imports only those members of the libraries that gesture-handler uses. */
function importOptionalLibraries(wrapper: string, folder: string): string {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.js'));
  const sources = files.map((name) => readFileSync(join(folder, name), 'utf8')).join('\n');
  let code = wrapper;
  for (const [holder, library] of Object.entries(OPTIONAL_LIBRARIES)) {
    const uses = sources.matchAll(new RegExp(`\\b${holder}\\??\\.(\\w+)`, 'g'));
    const names = [...new Set(Array.from(uses, ([, name]) => name))];
    code = replaceRequire(code, library, `{ ${names.map((name) => `${name}: ${holder}_${name}`)} }`);
    code += `\nimport { ${names.map((name) => `${name} as ${holder}_${name}`)} } from '${library}';`;
  }
  return code;
}

/**
 * Replaces the `require` calls in two packages. These calls prevent tree shaking, so the page would include all of
 * react-native-web and reanimated.
 */
export function replaceRequires(): Plugin {
  return {
    name: 'kinzo-replace-requires',
    apply: 'build',
    transform: {
      filter: { id: /\/(reanimatedWrapper|SvgTouchableMixin)\.js$/ },
      handler(code, id) {
        if (id.endsWith('reanimatedWrapper.js')) return importOptionalLibraries(code, join(id, '../../..'));
        // Replaces this module with an empty object, since it only plays the touch sound on Android.
        return replaceRequire(code, '../fabric/NativeSvgSoundModule', '{}');
      },
    },
  };
}
