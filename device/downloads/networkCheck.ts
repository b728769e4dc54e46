import { askOutside, outsideFailure } from '../outside';

const PATIENCE_MS = 10_000;

/**
 * Whether the network lets nobody through, as one does that wants a login first. `address` answers with JSON: a page
 * from there, or nothing at all, is the network's doing. A service that is busy or that nobody knows says nothing of it.
 */
export async function isNetworkClosed(address: string | undefined, signal: AbortSignal): Promise<boolean> {
  if (!address) return false;
  try {
    const patience = AbortSignal.any([signal, AbortSignal.timeout(PATIENCE_MS)]);
    const { status, body } = await askOutside({ url: address, signal: patience });
    for await (const chunk of body) return status === 511 || (status === 200 && !/^\s*[[{]/.test(String(chunk)));
    return status === 200;
  } catch (error) {
    return !/ENOTFOUND/.test(outsideFailure(error).message);
  }
}
