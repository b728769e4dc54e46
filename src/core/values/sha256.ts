import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';

/** The SHA-256 digest of a text as 64 hexadecimal digits in lower case, at once: the browser's own takes a promise. */
export const sha256Hex = (text: string): string => bytesToHex(sha256(utf8ToBytes(text)));
