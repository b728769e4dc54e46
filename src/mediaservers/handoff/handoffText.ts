import { asRecord, recordsIn, textOrNull } from '#/core/values/records';
import { newestFirst, parseTime } from '#/core/values/times';
import { message, t } from '#/i18n/messages';

/** A device's request to be signed in to a server by another device of the account. */
export interface HandoffRequest {
  requestId: string;
  entryId: string;
  flavor: string;
  deviceName: string;
  platform: string;
  /** "pending" or "approved". Any other value means that the request has ended. */
  status: string;
  expiresAt: string;
  createdAt: string;
  /** For Jellyfin: the Quick Connect code to approve. */
  qcCode: string;
  /**
   * For Emby: the public key to encrypt the sign-in with. After the approval, the next three fields contain the
   * encrypted sign-in.
   */
  requesterPublicKey: string;
  approverPublicKey: string;
  iv: string;
  ciphertext: string;
}

const REQUEST_FIELDS: readonly (keyof HandoffRequest)[] = [
  'requestId',
  'entryId',
  'flavor',
  'deviceName',
  'platform',
  'status',
  'expiresAt',
  'createdAt',
  'qcCode',
  'requesterPublicKey',
  'approverPublicKey',
  'iv',
  'ciphertext',
];

/** Missing fields become ''. */
export function readHandoffRequest(value: unknown): HandoffRequest {
  const given = asRecord(value);
  const fields = REQUEST_FIELDS.map((name) => [name, textOrNull(given[name]) ?? '']);
  return Object.fromEntries(fields) as HandoffRequest;
}

export const readHandoffRequests = (value: unknown): HandoffRequest[] => recordsIn(value).map(readHandoffRequest);

const PLATFORM_LABELS = new Map([
  ['tv', message('TV')],
  ['app', message('Phone')],
  ['pc', message('PC')],
  ['web', message('Web')],
]);

export function promptText({ deviceName, platform }: HandoffRequest, server: string): string {
  const label = PLATFORM_LABELS.get(platform);
  const platformLabel = label ? t(label) : platform;
  return t('{deviceName} ({platformLabel}) wants to sign in to {server}.', { deviceName, platformLabel, server });
}

export function handoffCountdown(ms: number): string {
  const seconds = Math.max(0, Math.ceil(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

export const buildHandoffPayload = ({ token, userId, serverId }: Record<'token' | 'userId' | 'serverId', string>) =>
  JSON.stringify({ token, userId, serverId });

/** Returns null unless this is a sign-in to the server with `serverId`. */
export function parseHandoffPayload(text: string, serverId: string): { token: string; userId: string } | null {
  try {
    const payload = asRecord(JSON.parse(text));
    const [token, userId] = [textOrNull(payload.token), textOrNull(payload.userId)];
    return token && userId && payload.serverId === serverId ? { token, userId } : null;
  } catch {
    return null;
  }
}

export function pollOutcome(result: HandoffRequest | null): 'pending' | 'approved' | 'sealed' | 'ended' {
  if (result?.status === 'pending') return 'pending';
  if (result?.status !== 'approved') return 'ended';
  return result.approverPublicKey && result.iv && result.ciphertext ? 'sealed' : 'approved';
}

/** Unexpired requests for these servers, without those in `settled`. */
export function approvablePrompts(
  requests: readonly HandoffRequest[],
  entryIds: readonly string[],
  settled: ReadonlySet<string>,
  now: number,
): HandoffRequest[] {
  return requests.filter(
    ({ entryId, requestId, expiresAt }) =>
      entryIds.includes(entryId) && !settled.has(requestId) && (parseTime(expiresAt) ?? 0) > now,
  );
}

export const pendingForEntry = (
  requests: readonly HandoffRequest[],
  entryId: string,
  settled: ReadonlySet<string>,
  now: number,
): HandoffRequest[] => newestFirst(approvablePrompts(requests, [entryId], settled, now), ({ createdAt }) => createdAt);
