import { profileService } from '#/account/profileService';
import { apiClient } from '#/core/requests/apiClient';
import { storage } from '#/core/storage';
import { asRecord, textOrNull, textsIn } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { installTimes } from '#/platform/device/deviceInfo';
import { mayReadClipboard, readClipboard } from '#/platform/input/clipboard';
import { shareText } from '#/platform/input/share';
import { showSystemToast } from '#/platform/toast';
import {
  type ConfirmCopy,
  clipboardOfferKey,
  decideClipboardOffer,
  findShareLinkInText,
  type PartyPreview,
  parseFriendPreview,
  parsePartyPreview,
  partyConfirmCopy,
  type ShareLink,
} from './shareLinks';

const HOME_CHECKED_KEY = 'share_clipboard_home_checked';
const OFFERED_KEY = 'share_clipboard_offered';
const OFFERS_KEPT = 20;
export const PREVIEW_TIMEOUT_MS = 6000;

export const clipboardOfferMemory = {
  homeChecked: () => storage.getJSON(HOME_CHECKED_KEY) === true,
  setHomeChecked: () => storage.setJSON(HOME_CHECKED_KEY, true),
  offered: () => textsIn(storage.getJSON(OFFERED_KEY)),
  markOffered(link: ShareLink): void {
    const keys = new Set([clipboardOfferKey(link), ...clipboardOfferMemory.offered()]);
    storage.setJSON(OFFERED_KEY, [...keys].slice(0, OFFERS_KEPT));
  },
};

/** Returns null on failure, since a preview only adds details to the confirmation dialog. */
const fetchPreview = <Preview>(kind: ShareLink['kind'], code: string, parse: (body: unknown) => Preview | null) =>
  apiClient.get(`/share/${kind}/${encodeURIComponent(code)}`, { timeout: PREVIEW_TIMEOUT_MS }).then(
    ({ data }) => parse(data),
    () => null,
  );

export const shareLinkService = {
  /** Hides the title from a kid, since a preview has no title id to check. */
  async fetchPartyPreview(code: string): Promise<PartyPreview | null> {
    const preview = await fetchPreview('party', code, parsePartyPreview);
    return preview && profileService.getActiveProfileIsKid() ? { ...preview, title: null } : preview;
  },
  fetchFriendPreview: (code: string) => fetchPreview('friend', code, parseFriendPreview),
  async fetchOwnFriendCode(timeout?: number): Promise<string | null> {
    const { data } = await apiClient.get('/friends/code', { timeout });
    return textOrNull(asRecord(data.data).friendCode);
  },

  /** Opens the share sheet. Without one, copies the text and shows a toast. */
  shareText(message: string, title?: string): void {
    shareText(message, title).then(
      (result) => result === 'copied' && showSystemToast(t('Copied!')),
      // Errors are ignored, since nothing depends on the share sheet.
      () => {},
    );
  },

  /** Reads the clipboard only if the browser shows no permission prompt, since the user hasn't asked for this. */
  async readClipboardLink(): Promise<ShareLink | null> {
    return (await mayReadClipboard()) ? readClipboard().then(findShareLinkInText, () => null) : null;
  },

  isFreshInstall(): boolean {
    const { firstInstall, lastUpdate } = installTimes();
    return Math.abs(lastUpdate - firstInstall) < 1000;
  },
};

/** Returns the code of a copied party link and the texts of a dialog that offers to join. Offers each link once. */
export async function takeClipboardPartyLink(
  currentRoomCode: string | null,
): Promise<{ code: string; copy: ConfirmCopy } | null> {
  const link = await shareLinkService.readClipboardLink();
  const offered = clipboardOfferMemory.offered();
  if (!link || !decideClipboardOffer({ link, context: 'join', offered, currentRoomCode })) return null;
  clipboardOfferMemory.markOffered(link);
  const copy = partyConfirmCopy(link.code, await shareLinkService.fetchPartyPreview(link.code));
  return copy.blocked ? null : { code: link.code, copy };
}
