import type { MediaServerEntry, MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import type { ServerDetection } from '../../client/detectServer';
import { normalizeAddress } from '../../rules/serverAddresses';
import { versionGate } from '../../rules/serverStatus';
import { type LinkErrorKind, linkErrorMessage, MS_TEXT } from '../../rules/serverTexts';

export interface FoundServer {
  address: string;
  away: string | undefined;
  /** `address` or `away`, whichever responded. */
  reachedAt: string;
  serverName: string;
  serverId: string;
}

export interface AddressServices {
  detectServer(address: string): Promise<ServerDetection>;
  probeAddress(address: string): Promise<'TLS' | 'REDIRECTED' | 'OFFLINE'>;
  report(area: string, error: unknown, context: string): void;
}

/** Checks that a supported server responds at the typed address. With `entry`, it must be that entry's server. */
export async function checkAddress(
  text: string,
  { flavor, entry }: { flavor: MediaServerFlavor; entry?: MediaServerEntry },
  { detectServer, probeAddress, report }: AddressServices,
): Promise<FoundServer | { problem: string }> {
  const refuse = (kind: LinkErrorKind, word: string = kind) => {
    report('signin', word, 'step=probe');
    return { problem: linkErrorMessage({ kind, flavor }) };
  };
  const home = normalizeAddress(text, flavor);
  const outside = entry?.awayAddress ? normalizeAddress(entry.awayAddress, flavor) : undefined;
  if (!home.ok || (outside && !outside.ok)) return { problem: MS_TEXT.invalidAddress };
  const isAnother = (serverId: string) => !!entry && !!serverId && serverId !== entry.serverId;

  const away = outside?.url;
  // Without a typed scheme, https is only a guess. http is tried at the same time, since a host that is off fails slowly.
  const plain = text.includes('://') ? home.url : home.url.replace('https:', 'http:');
  const plainResult = plain === home.url ? undefined : detectServer(plain);
  let reachedAt = home.url;
  let found = await detectServer(reachedAt);
  const reason =
    plainResult && 'error' in found && found.error === 'OFFLINE' ? await probeAddress(home.url) : undefined;
  // A refused certificate is no reason for http: somebody may be intercepting the connection.
  const plainFound = reason === 'OFFLINE' ? await plainResult : undefined;
  if (plainFound && !('error' in plainFound)) [home.url, reachedAt, found] = [plain, plain, plainFound];
  // Tries the away address if the home address fails or, in another network, leads to a different server.
  if (away && ('error' in found || isAnother(found.serverId))) {
    const second = await detectServer(away);
    if ('error' in found || !('error' in second)) [reachedAt, found] = [away, second];
  }
  if ('error' in found) {
    const isKnown = found.error === 'STARTING' || found.error === 'NOT_SET_UP';
    return refuse(isKnown ? found.error : (reason ?? (await probeAddress(home.url))));
  }
  if (found.flavor !== flavor) return refuse('WRONG_TYPE');
  const gate = versionGate(flavor, found.version);
  if (!gate.ok) return refuse(gate.code, gate.code === 'TOO_OLD' ? gate.code : 'VERSION');
  if (isAnother(found.serverId))
    return { problem: t('That address now points to a different server. Unlink this one and connect the new server.') };
  return { address: home.url, away, reachedAt, serverName: found.serverName, serverId: found.serverId };
}
