import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';

/** The SHA-256 hash in lower-case hexadecimal digits. Synchronous, unlike the browser's own function. */
export const sha256Hex = (text: string): string => bytesToHex(sha256(utf8ToBytes(text)));
