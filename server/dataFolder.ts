import { accessSync, constants, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** Returns the user's data folder. If missing, it is created, with access for the user only. */
export function openDataFolder(): string {
  // Called only if needed, since `homedir` throws for service users without a home folder.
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
