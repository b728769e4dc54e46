import { lstat, readdir, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import { DOWNLOADS_NAME } from './wire';

export class OutsideDownloads extends Error {
  override name = 'OutsideDownloads';
}

/** A part of a name that could lead elsewhere, on any system. */
const LEADS_ELSEWHERE = /^\.{0,2}$|[\\:\0]/;

/** The page names a file by its path, or by a "file://" address. */
export const plainName = (name: string): string => name.replace(/^file:\/\//, '');

/**
 * The real path of a file that the page names. Names come from outside: one that leads out of the folder, be it through a
 * link, is refused.
 */
export async function pathInDownloads(folder: string, name: string): Promise<string> {
  const plain = plainName(name);
  const parts = plain.slice(DOWNLOADS_NAME.length + 1).split('/');
  if (!plain.startsWith(`${DOWNLOADS_NAME}/`) || parts.some((part) => LEADS_ELSEWHERE.test(part))) {
    throw new OutsideDownloads('No such place among the downloads');
  }
  const path = join(folder, ...parts);
  const root = await realpath(folder).catch(() => null);
  // Without the folder itself nothing in it can lead elsewhere.
  // A whole disk as the folder ends with a separator already: "D:\\".
  if (root !== null && !`${await whereItLeads(path)}${sep}`.startsWith(root.endsWith(sep) ? root : root + sep)) {
    throw new OutsideDownloads('No such place among the downloads');
  }
  return path;
}

/** The highest folder above a place that is on the same disk. Of what is not there, it is the place that it would get. */
async function topOfDisk(place: string): Promise<string> {
  const diskOf = (path: string) =>
    stat(path).then(
      ({ dev }) => dev,
      () => null,
    );
  let top = resolve(place);
  for (let disk = await diskOf(top); ; ) {
    const above = dirname(top);
    if (above === top) return disk === null ? '' : top;
    const next = await diskOf(above);
    if (disk !== null && next !== disk) return top;
    [top, disk] = [above, next];
  }
}

/** With `isWanted`, the user has asked for what a missing disk refuses. */
export type DiskWatch = (isWanted?: boolean) => Promise<boolean>;

/**
 * Tells whether the disk that the folder lies on is taken out. A folder of that name is then one on the disk below: what is
 * missing there is not gone, and what is written there is missing once the right one is back.
 */
export function watchDisk(folder: string, home: string): DiskWatch {
  /** Names the disk for the next start, which may come before the disk does. */
  const note = join(home, 'downloads.disk');
  let lastTop = '';
  let isNoted = false;

  async function recall(): Promise<void> {
    const [noted, top] = JSON.parse(await readFile(note, 'utf8'));
    // With something in it, it is the right folder, wherever it lies now.
    const isEmpty = (await readdir(folder).catch(() => [])).length === 0;
    if (noted === folder && isEmpty) lastTop = top;
  }
  const recalled = recall().catch(() => {});

  const isOut: DiskWatch = async (isWanted) => {
    await recalled;
    const top = await topOfDisk(folder);
    if (top.length < lastTop.length) {
      if (isWanted) {
        // It may never come back, and the user must not be refused for ever.
        isNoted = false;
        await rm(note, { force: true }).catch(() => {});
        console.warn(`The disk of ${folder} is missing. To do without it, start Kinzo anew.`);
      }
      return true;
    }
    if (top === lastTop && isNoted) return false;
    lastTop = top;
    isNoted = true;
    const isWithNotes = top === (await topOfDisk(home));
    await (isWithNotes ? rm(note, { force: true }) : writeFile(note, JSON.stringify([folder, top]))).catch(() => {});
    return false;
  };
  void isOut();
  return isOut;
}

/** The real place of the nearest part of a path that is there. */
async function whereItLeads(path: string): Promise<string> {
  return realpath(path).catch(async () => {
    // What is written to a link that leads nowhere appears wherever it points.
    const isLink = await lstat(path).then(
      (info) => info.isSymbolicLink(),
      () => false,
    );
    if (isLink) throw new OutsideDownloads('No such place among the downloads');
    return whereItLeads(dirname(path));
  });
}
