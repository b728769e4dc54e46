import { isRecord } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { orRestartHint } from '../requests/restartHint';

const MAX_TEXT_LENGTH = 160;

/** A failed friends or party request: the server's code or message, the HTTP status, or a network failure. */
export interface FriendsFailure {
  network: boolean;
  serverCode?: string;
  serverText?: string;
  status?: number;
}

interface AckErrorFields {
  serverError?: string;
  serverCode?: string;
}

const shortText = (value: unknown): string | undefined =>
  typeof value === 'string' ? value.trim().slice(0, MAX_TEXT_LENGTH) || undefined : undefined;

/** Reads the error of a socket acknowledgement: a message, or an object with a code. */
export function ackErrorFields(error: unknown): AckErrorFields {
  const serverError = shortText(error);
  if (serverError) return { serverError };
  if (isRecord(error) && typeof error.code === 'string' && error.code) return { serverCode: error.code.slice(0, 40) };
  return {};
}

function serverErrorText(body: unknown): string | undefined {
  try {
    const record: unknown = typeof body === 'string' ? JSON.parse(body) : body;
    return isRecord(record) ? shortText(record.error) : undefined;
  } catch {
    return undefined;
  }
}

export function describeFriendsFailure(error: unknown): FriendsFailure {
  const failure = isRecord(error) ? error : {};
  const { serverCode, code, message } = failure;
  if (typeof serverCode === 'string' && serverCode) return { serverCode, network: false };
  const said = shortText(failure.serverError);
  if (said) return { serverText: said, network: false };
  const response = isRecord(failure.response) ? failure.response : {};
  if (typeof response.status === 'number' && response.status > 0) {
    const serverText = serverErrorText(response.data);
    return { status: response.status, ...(serverText && { serverText }), network: false };
  }
  const network =
    failure.network === true ||
    code === 'ERR_NETWORK' ||
    code === 'ECONNABORTED' ||
    /network error|timeout/i.test(typeof message === 'string' ? message : '');
  return { network };
}

export function friendsErrorText({ serverText, serverCode, network }: FriendsFailure, fallback: string): string {
  if (serverText) return serverText;
  if (serverCode === 'NOT_ALLOWED') return t('You cannot join this party.');
  return network ? orRestartHint(t('No connection. Check your internet and try again.')) : fallback;
}

type FriendsReason = 'network' | 'server' | 'denied' | 'not_found' | 'already' | 'limit' | 'self' | 'other';

/** The first matching row applies. */
const REASONS_BY_TEXT: readonly [RegExp, FriendsReason][] = [
  [/yourself/i, 'self'],
  [/already/i, 'already'],
  [/up to \d|too many|more friends/i, 'limit'],
  [/not found|could not find|no longer/i, 'not_found'],
  [/invalid room code|expired|has ended|isn.t online/i, 'not_found'],
  [/room is full/i, 'limit'],
  [/friends-only|cannot join|were removed|kids profiles/i, 'denied'],
  [/failed to join room/i, 'server'],
];

function friendsReason({ network, status, serverCode, serverText = '' }: FriendsFailure): FriendsReason {
  if (network && !status) return 'network';
  if (serverCode === 'INTERNAL') return 'server';
  if (serverCode === 'NOT_ALLOWED') return 'denied';
  if (status === 404) return 'not_found';
  if (status === 409) return 'already';
  if (status === 429) return 'limit';
  if (status && status >= 500) return 'server';
  return REASONS_BY_TEXT.find(([pattern]) => pattern.test(serverText))?.[1] ?? 'other';
}

interface FriendsReportFields {
  errorType: string;
  errorCode: string;
  message: string;
  stage: string;
  context: string | undefined;
}

export function friendsReportFields(stage: string, described: FriendsFailure, context?: string): FriendsReportFields {
  const reason = friendsReason(described);
  const errorType = `friend_${stage}_${reason}`;
  const errorCode = described.status ? `http_${described.status}` : reason;
  return { errorType, errorCode, message: errorType, stage, context };
}
