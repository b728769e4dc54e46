import { randomInt } from 'node:crypto';
import type { Store } from '../store/store';

/** Without 0, 1, I and O, which are easily confused. */
const ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

export const randomCode = (length: number) =>
  Array.from({ length }, () => ALPHABET[randomInt(ALPHABET.length)]).join('');

/** Each account has one permanent code, which is created on first use. */
export function createFriendCodes(store: Store) {
  const codes = store.table<string>('friendCodes');
  const owners = store.table<string>('friendCodeOwners');
  const ownerOf = (code: string) => owners.get('everyone', code);

  return {
    ownerOf,
    of(accountId: string): string {
      const ownCode = codes.get(accountId, 'code');
      if (ownCode) return ownCode;
      let code = randomCode(8);
      while (ownerOf(code)) code = randomCode(8);
      codes.set(accountId, 'code', code);
      owners.set('everyone', code, accountId);
      return code;
    },
    forget: (accountId: string) => owners.delete('everyone', codes.get(accountId, 'code') ?? ''),
  };
}
