import { isFromThisComputer } from '../../server/thisComputer';

export type Admission = typeof isFromThisComputer;

/**
 * Whose requests the backend takes. With a public address, also those that a proxy passes on under that name. The pages
 * that may send them stay the same: a Kinzo, which each user serves on their own computer, and the backend's own.
 */
export function createAdmission(publicUrl: string | undefined): Admission {
  if (!publicUrl) return isFromThisComputer;
  const own = new URL(publicUrl);
  return ({ host, origin }) =>
    isFromThisComputer({
      host: host?.toLowerCase() === own.host ? undefined : host,
      origin: origin === own.origin ? undefined : origin,
    });
}
