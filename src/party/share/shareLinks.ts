import { asRecord, type Fields, isRecord } from '#/core/values/records';
import { trimmedOrNull } from '#/feedback/externalData';
import { t } from '#/i18n/messages';
import { launchSetting } from '#/platform/launch';
import { pageOrigin } from '#/platform/launchLink';
import { formatFriendCode, isValidFriendCode, normalizeFriendCode, PARTY_CODE_LENGTH } from '../rules/friendCodes';

const SHARE_ORIGIN = (launchSetting('SHARE_ORIGIN') ?? pageOrigin()).replace(/\/+$/, '');

export interface ShareLink {
  kind: 'party' | 'friend';
  /** In upper case, without separators. */
  code: string;
}

const PARTY_STATUSES = ['open', 'full', 'ended', 'unknown'] as const;

export interface PartyPreview {
  status: (typeof PARTY_STATUSES)[number];
  title: string | null;
  type: string | null;
  season: number | null;
  episode: number | null;
  episodeTitle: string | null;
  hostName: string | null;
  seats: { used: number; max: number } | null;
}

export interface FriendPreview {
  status: 'ok' | 'unknown';
  displayName: string | null;
}

/** Texts of the dialog that confirms a link. */
export interface ConfirmCopy {
  title: string;
  message: string;
  confirm: string;
  cancel?: string;
  /** The link can't be used, and the dialog only explains why. */
  blocked: boolean;
}

type MaybeText = string | null | undefined;

const LINK = /^(?:https?:\/\/([^/]+)\/|kinzo:\/\/)(party|add)\/([^/?#]+)\/?(?:[?#].*)?$/i;
const SEARCHED_LENGTH = 2000;

/** Includes the port, which distinguishes Kinzo servers on one computer. */
const hostOf = (address: string) => address.toLowerCase().replace(/^(?:https?:\/\/)?(?:www\.)?/, '');

function cleanCode(segment: string): string {
  try {
    return decodeURIComponent(segment).replace(/[\s-]/g, '').toUpperCase();
  } catch {
    // A malformed escape means that there is no code.
    return '';
  }
}

export function parseShareLink(text: MaybeText): ShareLink | null {
  const [, host, kind, segment] = LINK.exec(text?.trim() ?? '') ?? [];
  if (!kind || !segment || (host !== undefined && hostOf(host) !== hostOf(SHARE_ORIGIN))) return null;
  const code = cleanCode(segment);
  if (kind.toLowerCase() === 'party') return /^[A-Z0-9]{6}$/.test(code) ? { kind: 'party', code } : null;
  return code.length === 8 && isValidFriendCode(code) ? { kind: 'friend', code } : null;
}

export function findShareLinkInText(text: MaybeText): ShareLink | null {
  for (const [candidate] of (text ?? '').slice(0, SEARCHED_LENGTH).matchAll(/(?:https?|kinzo):\/\/[^\s<>"')]+/gi)) {
    const link = parseShareLink(candidate.replace(/[.,;:!?]+$/, ''));
    if (link) return link;
  }
  return null;
}

/** Matches "Code: ABCD-2345" and "my code is abc234", but no name, since names have neither spaces nor colons. */
const AFTER_WORD_CODE = /code(?: is)?[\s:]\W*([a-z\d]{4}\W?[a-z\d]{4}|[a-z\d]{6})(?![\w-])/i;

/**
 * Finds the code in a message that was pasted as a whole. Accepts links of any host, such as a friend's own Kinzo
 * server, since a typed code needs no host either.
 */
export function codeInMessage(text: string, kind?: 'party'): string | undefined {
  const link = findShareLinkInText(text.replace(/https?:\/\/[^\s/]+\//gi, 'kinzo://'));
  const code = link?.code ?? normalizeFriendCode(AFTER_WORD_CODE.exec(text)?.[1]);
  return code && (!kind || code.length === PARTY_CODE_LENGTH) ? code : undefined;
}

/** Normalizes the input of a party code field, which may be a pasted message or a code written in groups. */
export const normalizePartyCode = (text: string, longest: number): string =>
  codeInMessage(text, 'party') ?? text.replace(/[\s-]/g, '').slice(0, longest);

const partyShareLink = (code: string) => `${SHARE_ORIGIN}/party/${normalizeFriendCode(code)}`;
const friendShareLink = (code: string) => `${SHARE_ORIGIN}/add/${normalizeFriendCode(code)}`;

interface PartyInfo {
  title?: MaybeText;
  season?: number | null;
  episode?: number | null;
  hostName?: MaybeText;
}

const episodeSuffixOf = ({ season, episode }: PartyInfo) =>
  typeof season === 'number' && typeof episode === 'number'
    ? ` ${t('S{season} E{episode}', { season: String(season), episode: String(episode) })}`
    : '';

export function partyShareText(party: PartyInfo & { code: string }): string {
  const tail = t('on Kinzo: {link} (code {code})', {
    link: partyShareLink(party.code),
    code: normalizeFriendCode(party.code),
  });
  const title = party.title?.trim();
  if (!title) return t('Join my Watch Party {tail}', { tail });
  const host = party.hostName?.trim() ?? '';
  return t('Watch {title}{episodeSuffix}{withHost, select, true { with {host}} other {}} {tail}', {
    title,
    episodeSuffix: episodeSuffixOf(party),
    host,
    withHost: String(host !== ''),
    tail,
  });
}

export const friendShareText = (code: string): string =>
  t('Add me on Kinzo: {friendShareLink} (friend code {n})', {
    friendShareLink: friendShareLink(code),
    n: normalizeFriendCode(code),
  });

/** "join": the user is about to join a party. "home": the single check after a fresh install. */
type ClipboardContext = 'join' | 'home';

export function shouldReadClipboard(moment: {
  context: ClipboardContext;
  freshInstall: boolean;
  homeChecked: boolean;
}) {
  return moment.context === 'join' || (moment.freshInstall && !moment.homeChecked);
}

export const clipboardOfferKey = ({ kind, code }: ShareLink) => `${kind}:${code}`;

interface ClipboardFind {
  link: ShareLink | null;
  context: ClipboardContext;
  offered: readonly string[];
  ownFriendCode?: MaybeText;
  currentRoomCode?: MaybeText;
}

/** A copied link is offered only once, and never if it is the user's own friend code or current party. */
export function decideClipboardOffer({ link, context, offered, ownFriendCode, currentRoomCode }: ClipboardFind) {
  if (!link || (context === 'join' && link.kind !== 'party') || offered.includes(clipboardOfferKey(link))) return false;
  return link.code !== normalizeFriendCode((link.kind === 'friend' ? ownFriendCode : currentRoomCode) ?? '');
}

function previewRecord(body: unknown): Fields {
  const { data } = asRecord(body);
  return isRecord(data) && 'status' in data ? data : asRecord(body);
}

const finiteOrNull = (value: unknown) => (Number.isFinite(value) ? (value as number) : null);

export function parsePartyPreview(body: unknown): PartyPreview | null {
  const record = previewRecord(body);
  const status = PARTY_STATUSES.find((name) => name === record.status);
  if (!status) return null;
  const used = finiteOrNull(asRecord(record.seats).used);
  const max = finiteOrNull(asRecord(record.seats).max);
  return {
    status,
    title: trimmedOrNull(record.title),
    type: trimmedOrNull(record.type),
    season: finiteOrNull(record.season),
    episode: finiteOrNull(record.episode),
    episodeTitle: trimmedOrNull(record.episodeTitle),
    hostName: trimmedOrNull(record.hostName),
    seats: used !== null && max !== null ? { used, max } : null,
  };
}

export function parseFriendPreview(body: unknown): FriendPreview | null {
  const { status, displayName } = previewRecord(body);
  if (status === 'ok') return { status, displayName: trimmedOrNull(displayName) };
  return status === 'unknown' ? { status, displayName: null } : null;
}

const blockedCopy = (title: string, message: string): ConfirmCopy => ({
  title,
  message,
  confirm: t('OK'),
  blocked: true,
});

/** Without a preview, the user may continue, since the backend checks the code when they join. */
export function partyConfirmCopy(code: string, preview: PartyPreview | null): ConfirmCopy {
  const c = normalizeFriendCode(code);
  switch (preview?.status) {
    case 'full':
      return blockedCopy(
        t('This party is full'),
        t('Every seat in party {c} is taken. Ask the host to make room.', { c }),
      );
    case 'ended':
      return blockedCopy(t('This party has ended'), t('Party {c} is over. Ask the host for a new link.', { c }));
    case 'unknown':
      return blockedCopy(
        t('Party not found'),
        t('There is no party with code {c}. Check the code or ask for a new link.', { c }),
      );
    default: {
      const message = preview?.title
        ? t('Watch {title}{episodeSuffix}{withHost, select, true { with {host}} other {}}.', {
            title: preview.title,
            episodeSuffix: episodeSuffixOf(preview),
            host: preview.hostName ?? '',
            withHost: String(!!preview.hostName),
          })
        : t('Join this Watch Party?');
      return { title: t('Join party {c}?', { c }), message, confirm: t('Join'), blocked: false };
    }
  }
}

export function friendConfirmCopy(code: string, preview: FriendPreview | null): ConfirmCopy {
  if (preview?.status === 'unknown') {
    const copy = blockedCopy(
      t('Friend link not found'),
      t('This friend code does not exist any more. Ask your friend for a new link.'),
    );
    return { ...copy, cancel: t('Close') };
  }
  return {
    title: preview?.displayName
      ? t('Add {name} as a friend?', { name: preview.displayName })
      : t('Add friend code {formatFriendCode}?', { formatFriendCode: formatFriendCode(code) }),
    message: t('This sends a friend request. You become friends once it is accepted.'),
    confirm: t('Send request'),
    cancel: t('Cancel'),
    blocked: false,
  };
}
