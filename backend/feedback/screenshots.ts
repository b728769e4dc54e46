import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { httpError } from '../http/httpError';

export type Screenshots = ReturnType<typeof createScreenshots>;

/** Stores the screenshots of feedback reports as files. Without a folder, they are discarded. */
export function createScreenshots(folder: string | undefined) {
  return {
    add(name: string, bytes: Buffer): void {
      if (!folder) return;
      const path = join(folder, name);
      try {
        mkdirSync(folder, { recursive: true, mode: 0o700 });
        writeFileSync(path, bytes, { mode: 0o600, flush: true });
      } catch (error) {
        rmSync(path, { force: true });
        console.error('A picture cannot be written:', error);
        throw httpError(507, 'theServerCouldNotSaveThis');
      }
    },
    remove(name: string): void {
      if (folder) rmSync(join(folder, name), { force: true });
    },
  };
}
