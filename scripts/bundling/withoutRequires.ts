import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Plugin } from 'vite';

/** By the name under which gesture-handler keeps each. */
const OPTIONAL_LIBRARIES = { Worklets: 'react-native-worklets', Reanimated: 'react-native-reanimated' };

function replaceRequire(code: string, module: string, value: string): string {
  const call = `require('${module}')`;
  if (!code.includes(call)) throw new Error(`${call} is no longer where it was`);
  return code.replace(call, value);
}

/** Gives gesture-handler just the members that its files name. */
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
 * What is loaded with `require` comes whole, with all that it imports, and the bundler drops nothing unused of it.
 * Two packages would bring in all of react-native-web and of reanimated that way.
 */
export function withoutRequires(): Plugin {
  return {
    name: 'kinzo-without-requires',
    apply: 'build',
    transform: {
      filter: { id: /\/(reanimatedWrapper|SvgTouchableMixin)\.js$/ },
      handler(code, id) {
        if (id.endsWith('reanimatedWrapper.js')) return importOptionalLibraries(code, join(id, '../../..'));
        // The sound of a touch on Android.
        return replaceRequire(code, '../fabric/NativeSvgSoundModule', '{}');
      },
    },
  };
}
