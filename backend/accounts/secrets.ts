import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto';

/** A password or PIN as it is kept: slow to guess from, and different for two who chose the same. */
export interface KeptSecret {
  salt: string;
  hash: string;
}

const derive = (secret: string, salt: string) =>
  new Promise<Buffer>((resolve, reject) => {
    scrypt(secret.normalize('NFKC'), Buffer.from(salt, 'base64'), 32, { N: 16384, r: 8, p: 1 }, (error, key) =>
      error ? reject(error) : resolve(key),
    );
  });

export async function keepSecret(secret: string): Promise<KeptSecret> {
  const salt = randomBytes(16).toString('base64');
  return { salt, hash: (await derive(secret, salt)).toString('base64') };
}

/** Takes the same time when there is nothing to compare with, so that nobody learns which addresses have an account. */
export async function isSecret(secret: string, kept: KeptSecret | undefined): Promise<boolean> {
  const hash = await derive(secret, kept?.salt ?? 'AAAAAAAAAAAAAAAAAAAAAA==');
  return kept !== undefined && timingSafeEqual(hash, Buffer.from(kept.hash, 'base64'));
}

export const randomToken = () => randomBytes(32).toString('base64url');

/** How a random token is kept: it can't be guessed, so a fast hash will do. */
export const fingerprint = (token: string) => createHash('sha256').update(token).digest('base64url');
