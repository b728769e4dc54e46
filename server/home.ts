import { accessSync, constants, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folder of the user's data. Whichever process comes first makes it, for the user's eyes alone. */
export function openHome(): string {
  // Asked only where it counts: a service's user may have no home folder, which is an error.
  const dataHome = () => process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
  const home = process.env.KINZO_HOME || join(dataHome(), 'kinzo');
  try {
    mkdirSync(home, { recursive: true, mode: 0o700 });
    accessSync(home, constants.W_OK);
  } catch {
    console.error(`Kinzo can't write to ${home}. Name another folder in KINZO_HOME.`);
    process.exit(1);
  }
  return home;
}
