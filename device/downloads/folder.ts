import { lstat, readdir, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import { DOWNLOADS_PATH } from './wire';

export class OutsideDownloadsError extends Error {
  override name = 'OutsideDownloadsError';
}

/** Path segments that could leave the folder, on any operating system. */
const UNSAFE_SEGMENT = /^\.{0,2}$|[\\:\0]/;

/** Removes "file://", since the page sends some paths as URLs. */
export const pathFromUri = (uri: string): string => uri.replace(/^file:\/\//, '');

/**
 * Maps the page's path of a download to its real path. Throws for a path that leaves the folder, also through a
 * symbolic link.
 */
export async function pathInDownloads(folder: string, name: string): Promise<string> {
  const plain = pathFromUri(name);
  const parts = plain.slice(DOWNLOADS_PATH.length + 1).split('/');
  if (!plain.startsWith(`${DOWNLOADS_PATH}/`) || parts.some((part) => UNSAFE_SEGMENT.test(part))) {
    throw new OutsideDownloadsError('No such place among the downloads');
  }
  const path = join(folder, ...parts);
  const root = await realpath(folder).catch(() => null);
  // A missing folder has no links to check. The root of a drive, "D:\\", already ends with a separator.
  if (root !== null && !`${await resolveLinks(path)}${sep}`.startsWith(root.endsWith(sep) ? root : root + sep)) {
    throw new OutsideDownloadsError('No such place among the downloads');
  }
  return path;
}

/** Mount point of the disk that holds `target`, or would hold it if `target` doesn't exist yet. */
async function mountPointOf(target: string): Promise<string> {
  const diskOf = (path: string) =>
    stat(path).then(
      ({ dev }) => dev,
      () => null,
    );
  let mountPoint = resolve(target);
  for (let disk = await diskOf(mountPoint); ; ) {
    const above = dirname(mountPoint);
    if (above === mountPoint) return disk === null ? '' : mountPoint;
    const next = await diskOf(above);
    if (disk !== null && next !== disk) return mountPoint;
    [mountPoint, disk] = [above, next];
  }
}

/**
 * Resolves to true while the disk is missing. If a request needs the disk (`isWanted`), the log then says how to
 * continue without it.
 */
export type DiskWatch = (isWanted?: boolean) => Promise<boolean>;

/**
 * Detects that the disk of `folder` was removed. An empty folder may remain at its mount point: downloads would seem to
 * be deleted there, and new ones would be hidden once the disk is back.
 */
export function watchDisk(folder: string, home: string): DiskWatch {
  /** File that keeps the mount point across restarts, since Kinzo may start before the disk is mounted. */
  const note = join(home, 'downloads.disk');
  let lastMountPoint = '';
  let isNoted = false;

  async function recall(): Promise<void> {
    const [noted, mountPoint] = JSON.parse(await readFile(note, 'utf8'));
    // A folder with files in it is accepted, even if it is now on another disk.
    const isEmpty = (await readdir(folder).catch(() => [])).length === 0;
    if (noted === folder && isEmpty) lastMountPoint = mountPoint;
  }
  const recalled = recall().catch(() => {});

  const isOut: DiskWatch = async (isWanted) => {
    await recalled;
    const mountPoint = await mountPointOf(folder);
    if (mountPoint.length < lastMountPoint.length) {
      if (isWanted) {
        // The disk may be gone for good. Without the note, the next start accepts the folder as it is.
        isNoted = false;
        await rm(note, { force: true }).catch(() => {});
        console.warn(`The disk of ${folder} is missing. To do without it, start Kinzo anew.`);
      }
      return true;
    }
    if (mountPoint === lastMountPoint && isNoted) return false;
    lastMountPoint = mountPoint;
    const isWithNotes = mountPoint === (await mountPointOf(home));
    await (isWithNotes ? rm(note, { force: true }) : writeFile(note, JSON.stringify([folder, mountPoint]))).catch(
      () => {},
    );
    // Set last, so that no concurrent call returns before the note is written.
    isNoted = true;
    return false;
  };
  void isOut();
  return isOut;
}

/** Resolves symbolic links in the part of the path that exists. */
async function resolveLinks(path: string): Promise<string> {
  return realpath(path).catch(async () => {
    // Rejects a dangling link, since writing to it would create its target.
    const isLink = await lstat(path).then(
      (info) => info.isSymbolicLink(),
      () => false,
    );
    if (isLink) throw new OutsideDownloadsError('No such place among the downloads');
    return resolveLinks(dirname(path));
  });
}
