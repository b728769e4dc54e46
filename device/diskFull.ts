import { constants } from 'node:os';

/** Whoever has used up a quota has no more room than on a full disk. Node has no name for that error, only its number. */
export function isDiskFull(error: unknown): boolean {
  const { code, errno } = (error ?? {}) as NodeJS.ErrnoException;
  return code === 'ENOSPC' || errno === -constants.errno.EDQUOT;
}
