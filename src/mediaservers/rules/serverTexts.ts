import { flavorName } from '#/core/servers/mediaServerEntries';
import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import { type MediaServerStatus, MIN_VERSION } from './serverStatus';

const TEXTS = {
  invalidAddress: () => t('~hai9rq'),
  nothingAnswers: () => t('~1bbckf6'),
  notSetUp: () => t('~1n3dmy5'),
  tls: () => t('~tyvuia'),
  redirected: () => t('~1s608x0'),
  wrongPassword: () => t('~qiii9i'),
  quickConnectOff: () => t('~1kpozt'),
  quickConnectExpired: () => t('~nh691q'),
  approveUnknown: () => t('~s5k7ms'),
  approveOtherUser: () => t('~19iv5f5'),
  approveSignedOut: () => t('~1yei43s'),
  offline: () => t('~kf9l3h'),
  starting: () => t('~dxi9x2'),
  signInAgain: () => t('~a3azr8'),
  signInHere: () => t('~1x1l2ps'),
  notAllowed: () => t('~gz56wu'),
  noCompatible: () => t('~nfathw'),
  rateLimited: () => t('~1m57ysx'),
  httpNote: () => t('~mn9u4k'),
  footer: () => t('~1b1ek52'),
  awayOffer: () => t('~10n0r4y'),
  libraryEmpty: () => t('~1giywbf'),
  unmatchedMeta: () => t('~td3e3l'),
  unmatchedNote: () => t('~1bq1w4p'),
  playerNoAnswer: () => t('~muxso5'),
  trackSwitchFailed: () => t('~cyuexv'),
};

/** Each is looked up when it is read, so it follows the language. */
export const MS_TEXT = Object.defineProperties(
  {},
  Object.fromEntries(Object.entries(TEXTS).map(([role, get]) => [role, { get }])),
) as Readonly<Record<keyof typeof TEXTS, string>>;

const STATUS_LABELS: Partial<Record<MediaServerStatus, () => string>> = {
  ONLINE: () => t('~ghqdxx'),
  OFFLINE: TEXTS.offline,
  STARTING: TEXTS.starting,
  AUTH_REQUIRED: TEXTS.signInAgain,
  NO_TOKEN: TEXTS.signInHere,
  FORBIDDEN: () => t('~1yabql8'),
  TOO_OLD: () => t('~15yrzi1'),
  UNSUPPORTED: () => t('~1iohqlc'),
  NOT_FOUND: () => t('~14w173o'),
  ERROR: () => t('~14w173o'),
};

export const statusLabel = (state: MediaServerStatus | null): string =>
  (state && STATUS_LABELS[state]?.()) ?? t('~p1yecx');

export const signInButtonLabel = (state: MediaServerStatus | null): string =>
  state === 'AUTH_REQUIRED' ? MS_TEXT.signInAgain : t('~tz43yg');

export const serverOfflineBody = (name: string): string => t('~cws8qh', { name });
export const serverSignedOutBody = (name: string): string => t('~12sbzwu', { name });

export type LinkErrorKind = MediaServerStatus | 'INVALID' | 'EMPTY' | 'WRONG_TYPE';

const LINK_ERRORS: Partial<Record<LinkErrorKind, (flavor: MediaServerFlavor) => string>> = {
  INVALID: TEXTS.invalidAddress,
  WRONG_TYPE: (flavor) => (flavor === 'jellyfin' ? t('~7rl8vu') : t('~1y0ohqq')),
  TOO_OLD: (flavor) => t('~1ixcdu1', { name: flavorName(flavor), version: MIN_VERSION[flavor] }),
  NOT_SET_UP: TEXTS.notSetUp,
  TLS: TEXTS.tls,
  REDIRECTED: TEXTS.redirected,
  STARTING: TEXTS.starting,
};

/** The flavor is the one that the user chose. */
export const linkErrorMessage = ({ kind, flavor }: { kind: LinkErrorKind; flavor: MediaServerFlavor }): string =>
  LINK_ERRORS[kind]?.(flavor) ?? MS_TEXT.nothingAnswers;

/** `http` is null for a call that got no answer. */
export function quickConnectProblem(step: 'initiate' | 'connect' | 'authorize', http: number | null): string {
  if (http === null) return step === 'authorize' ? MS_TEXT.offline : MS_TEXT.nothingAnswers;
  if (http === 503) return MS_TEXT.starting;
  if (step === 'connect') return MS_TEXT.quickConnectExpired;
  if (step === 'initiate') return http === 401 || http === 403 ? MS_TEXT.quickConnectOff : MS_TEXT.nothingAnswers;
  if (http === 403) return MS_TEXT.approveOtherUser;
  return http === 401 ? MS_TEXT.approveSignedOut : MS_TEXT.approveUnknown;
}

export function playbackErrorMessage(code: string | null): string {
  if (code === 'NotAllowed') return MS_TEXT.notAllowed;
  return code === 'RateLimitExceeded' ? MS_TEXT.rateLimited : MS_TEXT.noCompatible;
}
