const FRIEND_CODE_LENGTH = 8;
export const PARTY_CODE_LENGTH = 6;
const MAX_NAME_LENGTH = 64;

const ALPHABET = /^[A-HJ-NP-Z2-9]+$/;
const CODE_SHAPED = /^[A-Za-z\d\s-]+$/;

type Typed = string | null | undefined;

type FriendInput =
  { kind: 'empty' } | { kind: 'code'; code: string } | { kind: 'party'; code: string } | { kind: 'name'; name: string };

/** Also used for party codes. */
export const normalizeFriendCode = (text: Typed): string => (text ?? '').toUpperCase().replace(/[^A-Z\d]/g, '');

export function formatFriendCode(text: Typed): string {
  const code = normalizeFriendCode(text);
  return code.length === FRIEND_CODE_LENGTH ? `${code.slice(0, 4)}-${code.slice(4)}` : (text ?? '');
}

export function isValidFriendCode(text: Typed): boolean {
  const code = normalizeFriendCode(text);
  return code.length === FRIEND_CODE_LENGTH && ALPHABET.test(code);
}

export function classifyFriendInput(text: Typed): FriendInput {
  const typed = (text ?? '').trim();
  if (!typed) return { kind: 'empty' };
  const code = normalizeFriendCode(typed);
  if (CODE_SHAPED.test(typed) && ALPHABET.test(code)) {
    if (code.length === FRIEND_CODE_LENGTH) return { kind: 'code', code };
    if (code.length === PARTY_CODE_LENGTH) return { kind: 'party', code };
  }
  return { kind: 'name', name: typed.slice(0, MAX_NAME_LENGTH) };
}

/** Whether the text looks like a mistyped code. Without a digit, it counts as a name. */
export function showFriendCodeCharsLine(text: Typed): boolean {
  const code = normalizeFriendCode(text);
  const hasCodeLength = code.length === FRIEND_CODE_LENGTH || code.length === PARTY_CODE_LENGTH;
  return CODE_SHAPED.test(text ?? '') && hasCodeLength && /\d/.test(code) && /[01IO]/.test(code);
}

export function friendRequestBody(input: FriendInput): { friendCode: string } | { username: string } | null {
  if (input.kind === 'code') return { friendCode: input.code };
  return input.kind === 'name' ? { username: input.name } : null;
}

/** Describes a friend request for error reports, without the typed text. */
export function friendRequestContext(text: Typed): string {
  const input = classifyFriendInput(text);
  const { length } = input.kind === 'name' ? input.name : normalizeFriendCode(text);
  const kind = input.kind === 'empty' ? 'name' : input.kind;
  return `kind=${kind} len=${length} bad_chars=${Number(showFriendCodeCharsLine(text))}`;
}
