import { flavorName } from '#/core/servers/mediaServerEntries';
import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import { type MediaServerStatus, MIN_VERSION } from './serverStatus';

const TEXTS = {
  invalidAddress: () => t('That does not look like a server address.'),
  nothingAnswers: () => t('No server answered at that address. Check the address and that the server is on.'),
  notSetUp: () => t('This server is not set up yet. Finish its setup first.'),
  tls: () =>
    t(
      "This server's certificate is not trusted, so Kinzo will not connect to it. Use its http address on your home network, or a trusted https address.",
    ),
  redirected: () =>
    t("This address sends Kinzo on to another server, so Kinzo stopped there. Use the server's own address."),
  wrongPassword: () => t('Wrong user name or password.'),
  quickConnectOff: () => t('Quick Connect is turned off on this server. Sign in with your user name and password.'),
  quickConnectExpired: () => t('That code expired. Start again for a new code.'),
  approveUnknown: () => t('That code is unknown or has expired.'),
  approveOtherUser: () => t('That code belongs to another user of this server.'),
  approveSignedOut: () => t('Sign in again on this device first.'),
  offline: () => t('Server offline'),
  starting: () => t('Server starting, try again in a moment.'),
  signInAgain: () => t('Sign in again'),
  signInHere: () => t('Sign in on this device'),
  notAllowed: () => t('Your server does not allow this user to play this.'),
  noCompatible: () => t('Your server cannot send this in a format this device can play.'),
  rateLimited: () => t('Your server is busy. Try again in a moment.'),
  httpNote: () =>
    t(
      'This address is not encrypted. Your password and what you watch travel readable over the internet. Use an https address if you can.',
    ),
  footer: () => t('Your password goes only to your server. Kinzo never sees it.'),
  awayOffer: () => t('Away from home? Add the address you use outside.'),
  libraryEmpty: () => t('Add a Movies or Shows library on your server and it appears here.'),
  unmatchedMeta: () => t('Not linked to a title'),
  unmatchedNote: () => t('Not linked to a title: it plays from your server and is not tracked.'),
  playerNoAnswer: () => t('Your server did not answer. Check that it is running, or pick another source.'),
  trackSwitchFailed: () => t('Your server could not switch that track.'),
};

/** Getters, so that the texts follow the app's language. */
export const MS_TEXT = Object.defineProperties(
  {},
  Object.fromEntries(Object.entries(TEXTS).map(([role, get]) => [role, { get }])),
) as Readonly<Record<keyof typeof TEXTS, string>>;

const STATUS_LABELS: Partial<Record<MediaServerStatus, () => string>> = {
  ONLINE: () => t('Online'),
  OFFLINE: TEXTS.offline,
  STARTING: TEXTS.starting,
  AUTH_REQUIRED: TEXTS.signInAgain,
  NO_TOKEN: TEXTS.signInHere,
  FORBIDDEN: () => t('No access'),
  TOO_OLD: () => t('Server version too old'),
  UNSUPPORTED: () => t('Not supported'),
  NOT_FOUND: () => t('Server error'),
  ERROR: () => t('Server error'),
};

export const statusLabel = (state: MediaServerStatus | null): string =>
  (state && STATUS_LABELS[state]?.()) ?? t('Checking');

export const signInButtonLabel = (state: MediaServerStatus | null): string =>
  state === 'AUTH_REQUIRED' ? MS_TEXT.signInAgain : t('Sign in');

export const serverOfflineBody = (name: string): string =>
  t('Kinzo cannot reach {name} right now. Check that it is on, then try again.', { name });
export const serverSignedOutBody = (name: string): string =>
  t('Sign in to {name} in Settings, Connections to see its media here.', { name });

export type LinkErrorKind = MediaServerStatus | 'INVALID' | 'EMPTY' | 'WRONG_TYPE';

const LINK_ERRORS: Partial<Record<LinkErrorKind, (flavor: MediaServerFlavor) => string>> = {
  INVALID: TEXTS.invalidAddress,
  WRONG_TYPE: (flavor) =>
    flavor === 'jellyfin'
      ? t('This is an Emby server. Use Connect an Emby server.')
      : t('This is a Jellyfin server. Use Connect a Jellyfin server.'),
  TOO_OLD: (flavor) =>
    t('This {name} server is too old. Update it to {name} {version} or newer.', {
      name: flavorName(flavor),
      version: MIN_VERSION[flavor],
    }),
  NOT_SET_UP: TEXTS.notSetUp,
  TLS: TEXTS.tls,
  REDIRECTED: TEXTS.redirected,
  STARTING: TEXTS.starting,
};

/** `flavor` is the one that the user chose. */
export const linkErrorMessage = ({ kind, flavor }: { kind: LinkErrorKind; flavor: MediaServerFlavor }): string =>
  LINK_ERRORS[kind]?.(flavor) ?? MS_TEXT.nothingAnswers;

/** `http` is the response's status, or null without a response. */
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
