import { t } from '#/i18n/messages';
import { takeLaunchLink } from '#/platform/launchLink';
import type { DialogHost } from '#/ui/dialogs/DialogProvider';
import { UserPlus, Users } from '#/ui/icons/icons';
import { navigateFromAnywhere } from '#/ui/navigation/navigationRef';
import { clipboardOfferMemory, PREVIEW_TIMEOUT_MS, shareLinkService } from './shareLinkService';
import {
  decideClipboardOffer,
  friendConfirmCopy,
  parseShareLink,
  partyConfirmCopy,
  type ShareLink,
  shouldReadClipboard,
} from './shareLinks';

/** A link stays pending while the user signs in or chooses a profile. */
const WAITING_ROUTES = ['Auth', 'EmailVerification', 'ProfileSelect'];
const ICONS = { party: Users, friend: UserPlus };

interface Moment extends DialogHost {
  route: string;
  userId: string | undefined;
  isGuest: boolean;
  roomCode: string | null;
}

/** The link that opened this page. There is never a second one, since every link opens a new page. */
let pending = parseShareLink(takeLaunchLink());
let hasAskedGuest = false;
let linkSeq = 0;

function openShareLink({ kind, code }: ShareLink, confirmed = false): void {
  linkSeq += 1;
  if (kind === 'party') navigateFromAnywhere('WatchParty', { linkCode: code, linkConfirmed: confirmed, linkSeq });
  else navigateFromAnywhere('Friends', { addCode: code, addConfirmed: confirmed, linkSeq });
}

function askGuestToSignIn({ kind }: ShareLink, { showDialog }: DialogHost): void {
  showDialog({
    title: t('Sign in to use this link'),
    message:
      kind === 'party'
        ? t('Watch Party needs a Kinzo account. Sign in to continue with this link.')
        : t('Friends need a Kinzo account. Sign in to continue with this link.'),
    icon: ICONS[kind],
    isQueued: true,
    actions: [{ label: t('Not now') }, { label: t('Sign in'), onPress: () => navigateFromAnywhere('Auth') }],
  });
}

async function questionFor({ kind, code }: ShareLink) {
  if (kind === 'party') return partyConfirmCopy(code, await shareLinkService.fetchPartyPreview(code));
  const preview = await shareLinkService.fetchFriendPreview(code);
  const displayName = preview?.displayName;
  return {
    ...friendConfirmCopy(code, preview),
    ...(displayName && { title: t('Add {displayName}?', { displayName }) }),
  };
}

/** Offers a link that the user may have copied before installing Kinzo. */
async function offerCopiedLink({ roomCode, showDialog }: Moment): Promise<void> {
  const homeChecked = clipboardOfferMemory.homeChecked();
  if (!homeChecked) clipboardOfferMemory.setHomeChecked();
  if (!shouldReadClipboard({ context: 'home', freshInstall: shareLinkService.isFreshInstall(), homeChecked })) return;
  const link = await shareLinkService.readClipboardLink();
  if (!link) return;
  // Both at once, so that a slow backend doesn't delay the offer until the user has left Home.
  const [ownFriendCode, question] = await Promise.all([
    link.kind === 'friend' ? shareLinkService.fetchOwnFriendCode(PREVIEW_TIMEOUT_MS).catch(() => null) : null,
    questionFor(link),
  ]);
  const isWanted = decideClipboardOffer({
    link,
    context: 'home',
    offered: clipboardOfferMemory.offered(),
    ownFriendCode,
    currentRoomCode: roomCode,
  });
  if (!isWanted) return;
  clipboardOfferMemory.markOffered(link);
  const { title, message, confirm, blocked } = question;
  if (blocked) return;
  const actions = [{ label: t('Not now') }, { label: confirm, onPress: () => openShareLink(link, true) }];
  showDialog({ title, message, icon: ICONS[link.kind], isQueued: true, actions });
}

/** Opens the pending link once the user has signed in and chosen a profile. A guest is asked once to sign in. */
export function openPendingLink(moment: Moment): void {
  const { route, userId, isGuest } = moment;
  if (isGuest) {
    if (pending && !hasAskedGuest) askGuestToSignIn(pending, moment);
    hasAskedGuest = true;
  } else if (!userId || WAITING_ROUTES.includes(route)) return;
  else if (pending) {
    openShareLink(pending);
    // The link is probably still on the clipboard, and would be offered again.
    clipboardOfferMemory.markOffered(pending);
    pending = null;
  } else if (route === 'Home') void offerCopiedLink(moment);
}
