/** The reported part of a failure: two short tokens, without addresses, names or messages. */
export interface OperationFailure {
  type: string;
  code: string;
}

const NETWORK_CAUSES = ['timeout', 'dns', 'tls', 'abort', 'offline', 'connect', 'reset'];

/** `reason` is the add-on client's short name for the error. */
export function addonFailureFromReason(reason: string, fetchCause?: string): OperationFailure | undefined {
  const cause = fetchCause && NETWORK_CAUSES.includes(fetchCause) ? fetchCause : 'unknown';
  // Not a failure: add-ons respond with a 404 if they have nothing for a title.
  if (reason === '404') return undefined;
  if (/^\d{3}$/.test(reason)) return { type: 'http', code: reason };
  if (reason === 'timeout' || reason === 'network') return { type: reason, code: cause };
  if (reason === 'unreadable') return { type: 'unreadable', code: 'json' };
  if (reason === 'too_large') return { type: 'unreadable', code: 'too_large' };
  return { type: 'error', code: 'error' };
}

/** The `addon=` token of a report's context, or ''. With it, the same failure is reported once for each add-on. */
export function signatureContextKey(context: string | undefined): string {
  return context?.startsWith('addon=') ? (context.split(' ')[0] ?? '') : '';
}

export function socketConnectReason(message: string | undefined, httpStatus?: unknown): string {
  const text = (message ?? '').toLowerCase();
  const has = (...pieces: string[]) => pieces.some((piece) => text.includes(piece));
  if (has('invalid token', 'authentication required', 'session ended', 'refresh token')) return 'auth';
  if (has('timeout')) return 'timeout';
  if (has('xhr poll error')) return typeof httpStatus === 'number' && httpStatus >= 100 ? 'poll' : 'network';
  if (has('websocket error')) return 'websocket';
  if (has('server error')) return 'server';
  if (has('parser error')) return 'parser';
  return 'unknown';
}

/** Error codes of the device's download manager. */
const DOWNLOAD_MANAGER_FAILURES: Readonly<Record<number, OperationFailure>> = {
  1000: { type: 'error', code: 'unknown' },
  1001: { type: 'storage', code: 'file' },
  1002: { type: 'http', code: 'unhandled' },
  1004: { type: 'transfer', code: 'data' },
  1005: { type: 'http', code: 'redirects' },
  1006: { type: 'storage', code: 'no_space' },
  1007: { type: 'storage', code: 'device' },
  1008: { type: 'transfer', code: 'cannot_resume' },
  1009: { type: 'storage', code: 'exists' },
};

const DOWNLOAD_TEXTS: readonly [RegExp, OperationFailure][] = [
  [/no space|enospc|insufficient/i, { type: 'storage', code: 'no_space' }],
  [/timed? ?out/i, { type: 'timeout', code: 'unknown' }],
  [/unable to resolve host|unknownhost/i, { type: 'network', code: 'dns' }],
  [/ssl|certificate|handshake/i, { type: 'network', code: 'tls' }],
  [/connection reset|socket|econnreset/i, { type: 'network', code: 'reset' }],
  [/failed to connect|connection refused|econnrefused/i, { type: 'network', code: 'refused' }],
];

export function downloadFailure(errorText: string | undefined, nativeCode?: unknown): OperationFailure | undefined {
  const text = errorText ?? '';
  const code = typeof nativeCode === 'number' ? nativeCode : Number.NaN;
  // The user cancelled the download.
  if (/cancel/i.test(text)) return undefined;
  if (code >= 400 && code <= 599) return { type: 'http', code: String(code) };
  const downloadFailure =
    DOWNLOAD_MANAGER_FAILURES[code] ?? DOWNLOAD_TEXTS.find(([pattern]) => pattern.test(text))?.[1];
  if (downloadFailure) return downloadFailure;
  if (code >= 0) return { type: 'error', code: `dm_${code}` };
  return { type: 'error', code: /\b[A-Z][A-Za-z\d]{2,40}(?:Exception|Error)\b/.exec(text)?.[0] ?? 'unknown' };
}

/** `value` is a media server's status word, or a failure with a `status`. */
export function mediaServerFailure(value: unknown): OperationFailure {
  const record = typeof value === 'object' && value !== null ? (value as { status?: unknown; http?: unknown }) : {};
  const status = typeof value === 'string' ? value : record.status;
  if (typeof status !== 'string' || !/^[a-z_]{1,24}$/i.test(status)) return { type: 'error', code: 'error' };
  const type = status.toLowerCase();
  const { http } = record;
  const isStatus = typeof http === 'number' && Number.isInteger(http) && http >= 100 && http <= 599;
  return { type, code: isStatus ? String(http) : type };
}

export function operationErrorType(stage: string, { type, code }: OperationFailure): string {
  return `${stage}_${type}${type === 'http' ? `_${code}` : ''}`.slice(0, 60);
}

export function operationSignature(category: string, stage: string, { type, code }: OperationFailure): string {
  return [category, stage, type, code].join('|');
}
