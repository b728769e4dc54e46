import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { transformAsync } from '@babel/core';
import type { Plugin } from 'vite';

/**
 * Runs React Compiler and the worklets plugin, before other plugins strip the types. This takes longer than the rest of
 * the build, so the results are cached for unchanged files.
 */
export function compileComponents(root: string): Plugin {
  const cacheFolder = join(root, 'node_modules/.cache/kinzo-components');
  const tools = readFileSync(join(root, 'package-lock.json'));
  return {
    name: 'kinzo-compile-components',
    enforce: 'pre',
    transform: {
      filter: { id: { include: /\.tsx(\?|$)/, exclude: /node_modules/ } },
      async handler(code, id) {
        const filename = id.split('?')[0] ?? id;
        // In development, the compiled code also detects changes of its source, so a build needs another cache entry.
        const mode = process.env.NODE_ENV ?? '';
        const key = createHash('sha256').update(tools).update(mode).update(filename).update(code).digest('hex');
        const cachePath = join(cacheFolder, key);
        const cached = await readFile(cachePath, 'utf8').catch(() => null);
        if (cached) return JSON.parse(cached);
        const result = await transformAsync(code, {
          filename,
          // Babel resolves the plugins from here, whatever the working directory.
          cwd: root,
          babelrc: false,
          configFile: false,
          sourceMaps: true,
          parserOpts: { plugins: ['typescript', 'jsx'] },
          plugins: ['babel-plugin-react-compiler', 'react-native-worklets/plugin'],
        });
        if (!result?.code) return null;
        const compiled = { code: result.code, map: result.map };
        await mkdir(cacheFolder, { recursive: true });
        // Written under another name first, since several builds may run at once.
        await writeFile(`${cachePath}.${process.pid}`, JSON.stringify(compiled));
        await rename(`${cachePath}.${process.pid}`, cachePath);
        return compiled;
      },
    },
  };
}
