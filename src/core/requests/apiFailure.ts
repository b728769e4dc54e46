import { API_BASE_URL } from '#/core/constants';
import { fetchNetworkState, type NetworkState } from '#/core/network';
import { reportError } from '#/core/reports/telemetry';
import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import { randomText } from '#/core/values/randomText';
import { pathOf } from './accountPaths';
import { hasBackendForm, hasBackendHeader } from './backendResponse';
import { ABSOLUTE_URL_PATTERN, type ApiResponse, type FailedRequest, RequestFailure } from './requestClient';

const MAX_REPORTS = 10;

/** Gateway errors: a proxy can't reach the backend. Cloudflare has its own, from 520 to 530. */
export const isGatewayError = (status: number): boolean =>
  (status >= 502 && status <= 504) || (status >= 520 && status <= 530);

/** Whether a gateway error comes from a proxy. The backend itself may send a 503, too. */
export const isProxyError = ({ status, headers, data }: ApiResponse): boolean =>
  isGatewayError(status) && !hasBackendHeader(headers) && !hasBackendForm(data);

/** Whether the backend would refuse a retry too, since the request itself is at fault. */
export function isRefusal(failure: unknown): boolean {
  const status = failure instanceof RequestFailure ? failure.response?.status : undefined;
  return status !== undefined && status >= 400 && status < 500 && ![401, 408, 429].includes(status);
}

/** Whether to retry a failed request. `idempotent` means that it is safe to send twice. */
export function shouldRetryTransient(
  method: string | undefined,
  status: number | undefined,
  alreadyRetried: boolean,
  { idempotent = false }: { idempotent?: boolean } = {},
): boolean {
  if (alreadyRetried) return false;
  if (idempotent) return status === undefined || isGatewayError(status);
  return /^(?:get|head)$/i.test(method ?? 'get') && status === 502;
}

/** Distinguishes the backend's errors from those of a proxy in front of it. */
function serverErrorCode(status: number, headers: Readonly<Record<string, string>> | undefined): string {
  return headers && !hasBackendHeader(headers) ? `${status}_edge` : String(status);
}

type NetworkFailureReason = 'offline' | 'dns' | 'refused' | 'reset' | 'tls' | 'unreachable' | 'unknown';

/** The first matching row applies. */
const NETWORK_REASONS: readonly [NetworkFailureReason, readonly string[]][] = [
  ['offline', ['internet connection appears to be offline', 'not connected to the internet']],
  [
    'dns',
    [
      'enotfound',
      'unable to resolve host',
      'no address associated',
      'getaddrinfo',
      'dns',
      'hostname could not be found',
    ],
  ],
  ['refused', ['econnrefused', 'connection refused', 'failed to connect', 'could not connect to the server']],
  [
    'reset',
    [
      'econnreset',
      'connection reset',
      'connection abort',
      'broken pipe',
      'connection closed',
      'unexpected end of stream',
      'network connection was lost',
    ],
  ],
  ['tls', ['ssl', 'tls', 'certificate', 'handshake', 'trust anchor']],
  ['unreachable', ['unreachable', 'no route', 'enetunreach', 'ehostunreach']],
];

export function networkFailureReason(
  code: string | undefined,
  text: string | undefined,
  isConnected?: boolean | null,
): NetworkFailureReason {
  const searched = `${code ?? ''} ${text ?? ''}`.toLowerCase();
  const hit = NETWORK_REASONS.find(([, pieces]) => pieces.some((piece) => searched.includes(piece)));
  return hit?.[0] ?? (isConnected === false ? 'offline' : 'unknown');
}

function nativeFailureText(failure: RequestFailure): string {
  return failure.nativeText.slice(0, 200);
}

function nativeTextIsTimeout(text: string): boolean {
  return /sockettimeoutexception|timed out|\btimeout\b/i.test(text);
}

const LOOKS_LIKE_ID = /^(?:tt\d+|\d+|[\da-f]{8}-[\da-f]{4}-.*|[\da-f]{12,}|(?=.*\d).{12,})$/i;

/** The method and the path with ":id" for every id, such as "PATCH profiles/:id". */
export function apiPathTemplate({ method, url }: Pick<FailedRequest, 'method' | 'url'>): string {
  const segments = pathOf(url).slice(1).split('/');
  const named = segments.map((segment) => (LOOKS_LIKE_ID.test(segment) ? ':id' : segment));
  return `${(method || 'get').toUpperCase()} ${named.join('/')}`;
}

export function newRequestId(): string {
  return randomText(12);
}

/** The request's id for a report, to find the request in the backend's log. */
function requestIdToken(value: string | undefined): string | undefined {
  return value && /^[a-z\d]{12}$/.test(value) ? `req=${value}` : undefined;
}

interface ApiFailureReporterServices {
  baseURL: string;
  report(event: TelemetryEvent): void;
  readNetwork(): Promise<NetworkState>;
}

/** Reports backend failures: once per endpoint and error code, and at most `MAX_REPORTS` per run. */
export function createApiFailureReporter({ baseURL, report, readNetwork }: ApiFailureReporterServices) {
  const signatures = new Set<string>();

  function describe(failure: RequestFailure): Pick<TelemetryEvent, 'errorType' | 'errorCode'> | undefined {
    const { response, code, message } = failure;
    if (response) {
      const { status, headers } = response;
      if (status < 500 || status > 599) return undefined;
      return { errorType: 'server_error', errorCode: serverErrorCode(status, headers) };
    }
    const nativeText = nativeFailureText(failure);
    if (code === 'ECONNABORTED' || /timeout/i.test(message) || nativeTextIsTimeout(nativeText)) {
      return { errorType: 'timeout' };
    }
    return { errorType: 'network', errorCode: networkFailureReason(code, `${message} ${nativeText}`) };
  }

  async function send(event: TelemetryEvent): Promise<void> {
    if (event.errorType === 'network' && event.errorCode === 'unknown') {
      const { isConnected } = await readNetwork();
      if (!isConnected) return report({ ...event, errorCode: 'offline' });
    }
    report(event);
  }

  return function reportApiFailure(failure: RequestFailure): void {
    const { request, code } = failure;
    if (signatures.size >= MAX_REPORTS || code === 'ERR_CANCELED' || code === 'ERR_NOT_SIGNED_IN') return;
    if (request.baseURL !== baseURL) return;
    if (ABSOLUTE_URL_PATTERN.test(request.url) && !request.url.startsWith(baseURL)) return;
    const described = describe(failure);
    if (!described) return;
    const message = apiPathTemplate(request);
    const signature = `${message}|${described.errorCode ?? described.errorType}`;
    if (signatures.has(signature)) return;
    signatures.add(signature);
    const context = requestIdToken(request.requestId);
    // A report that can't be sent is dropped.
    send({ category: 'api', ...described, message, ...(context && { context }) }).catch(() => {});
  };
}

export const reportApiFailure = createApiFailureReporter({
  baseURL: API_BASE_URL,
  report: reportError,
  readNetwork: fetchNetworkState,
});
