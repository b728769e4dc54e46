import { reportMediaServerFailure } from '#/core/reports/telemetry';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { mediaServerRegistry } from '../registry/mediaServerRegistry';
import type { HandoffRequest } from './handoffText';
import { mediaServerHandoff } from './mediaServerHandoff';

/** Signs the requesting device in with this device's sign-in. On failure, sends an error report and returns false. */
export async function signInOtherDevice(
  profileId: string | null,
  entry: MediaServerEntry,
  request: HandoffRequest,
): Promise<boolean> {
  try {
    const secret = await mediaServerRegistry.getMediaServerSecret(profileId, entry.id);
    const client = await mediaServerRegistry.clientFor(profileId, entry);
    if (!secret || !client) throw new Error('not signed in here');
    await mediaServerHandoff.approveHandoff(request, entry, client, secret);
    return true;
  } catch (error) {
    reportMediaServerFailure('handoff', error, 'step=approve');
    return false;
  }
}
