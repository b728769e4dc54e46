import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { transformAsync } from '@babel/core';
import type { Plugin } from 'vite';

/**
 * React Compiler and worklets work on the source as written, so they run before anything strips the types.
 * They take longer than all the rest of a build; a file that has not changed since is taken from the last one.
 */
export function compileComponents(root: string): Plugin {
  const kept = join(root, 'node_modules/.cache/kinzo-components');
  const tools = readFileSync(join(root, 'package-lock.json'));
  return {
    name: 'kinzo-compile-components',
    enforce: 'pre',
    transform: {
      filter: { id: { include: /\.tsx(\?|$)/, exclude: /node_modules/ } },
      async handler(code, id) {
        const filename = id.split('?')[0] ?? id;
        // The dev server's code also watches for changes of its source, which has no place in a build.
        const mode = process.env.NODE_ENV ?? '';
        const key = createHash('sha256').update(tools).update(mode).update(filename).update(code).digest('hex');
        const place = join(kept, key);
        const cached = await readFile(place, 'utf8').catch(() => null);
        if (cached) return JSON.parse(cached);
        const result = await transformAsync(code, {
          filename,
          // It looks for its plugins there, wherever the build was started.
          cwd: root,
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
