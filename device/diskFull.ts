import { constants } from 'node:os';

/** Whether the disk is full or the user's quota exceeded. For the latter, Node has no `code`, only the number. */
export function isDiskFull(error: unknown): boolean {
  const { code, errno } = (error ?? {}) as NodeJS.ErrnoException;
  return code === 'ENOSPC' || errno === -constants.errno.EDQUOT;
}
