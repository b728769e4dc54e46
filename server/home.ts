import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folder of the user's data. Whichever process comes first makes it, for the user's eyes alone. */
export function openHome(): string {
  const dataHome = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
  const home = process.env.KINZO_HOME || join(dataHome, 'kinzo');
  mkdirSync(home, { recursive: true, mode: 0o700 });
  return home;
}
