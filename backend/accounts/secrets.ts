import { createHash, randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import { HttpError } from '../http/httpError';

/** A stored password or PIN, as a slow hash with a random salt. */
export interface HashedSecret {
  salt: string;
  hash: string;
}

/** Hashing uses the same few threads as file writes, so many sign-ins at once must leave some of them free. */
const MAX_CONCURRENT = 2;
let atWork = 0;
const waiting: (() => void)[] = [];

/** `signal` aborts when nobody needs the result any more. */
async function derive(secret: string, salt: string, signal?: AbortSignal): Promise<Buffer> {
  if (atWork === MAX_CONCURRENT) await new Promise<void>((begin) => waiting.push(begin));
  else atWork += 1;
  try {
    if (signal?.aborted) throw new HttpError(408, {});
    return await promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)(
      secret.normalize('NFKC'),
      Buffer.from(salt, 'base64'),
      32,
      { N: 16384, r: 8, p: 1 },
    );
  } finally {
    const next = waiting.shift();
    if (next) next();
    else atWork -= 1;
  }
}

export async function hashSecret(secret: string): Promise<HashedSecret> {
  const salt = randomBytes(16).toString('base64');
  return { salt, hash: (await derive(secret, salt)).toString('base64') };
}

/** Takes the same time if `hashed` is undefined, so that response times don't reveal which addresses have an account. */
export async function verifySecret(
  secret: string,
  hashed: HashedSecret | undefined,
  signal?: AbortSignal,
): Promise<boolean> {
  const hash = await derive(secret, hashed?.salt ?? 'AAAAAAAAAAAAAAAAAAAAAA==', signal);
  return hashed !== undefined && timingSafeEqual(hash, Buffer.from(hashed.hash, 'base64'));
}

export const randomToken = () => randomBytes(32).toString('base64url');

/** The stored form of a random token. A fast hash is enough, since such tokens can't be guessed. */
export const hashToken = (token: string) => createHash('sha256').update(token).digest('base64url');
