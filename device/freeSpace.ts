import { statfs } from 'node:fs/promises';

/** Free space on the disk of `folder`, in bytes. Infinite if the disk reports no size, as some mounted clouds do. */
export async function freeSpace(folder: string): Promise<number> {
  const { blocks, bavail, bsize } = await statfs(folder);
  return blocks > 0 ? bavail * bsize : Number.POSITIVE_INFINITY;
}
