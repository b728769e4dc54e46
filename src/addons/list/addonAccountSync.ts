import type { StoreApi } from 'zustand/vanilla';
import { failureWords } from '#/core/requests/requestClient';
import type { AddonSyncEvent } from '#/core/syncBuses';
import type { Unsubscribe } from '#/platform/subscription';
import { renumbered } from './addonListOps';
import type { PulledAddons } from './addonListSync';
import { addonSyncId } from './addonListSync';
import { startPullRetry } from './addonPullRetry';
import type { AddonStoreServices, AddonsState, ShownList } from './addonStoreTypes';

interface AccountSyncHost extends Pick<ShownList, 'accountId' | 'watchAccount' | 'show'> {
  store: Pick<StoreApi<AddonsState>, 'getState' | 'setState'>;
  whileLoading<Result>(operation: () => Promise<Result>): Promise<Result>;
  /** Gets the account's list when it may replace the device's. */
  takeAccountList(pulled: PulledAddons): Promise<void>;
}

/**
 * Sends the list to the account and fetches it from there. The account's list replaces the device's, but not while an
 * edit is on its way to the account, and never by an answer that was asked for before the last change or under another
 * account.
 */
export function createAddonAccountSync(services: AddonStoreServices, host: AccountSyncHost) {
  const { service, sync, account } = services;
  const { accountId, watchAccount, show, store, whileLoading } = host;
  /** Grows with every change of the list that did not come with the account's whole list. */
  let changes = 0;
  /** How often the user changed the account's list here, and how many of these changes were sent. */
  const edits = { made: 0, sent: 0 };
  /** `isOwed`: the account's list was passed over for the sake of an edit that was still to be sent. */
  const pulls = { asked: 0, newestAnswered: 0, isOwed: false };
  /** A list that the account will not take is sent again only once, or the account's own would never be heard. */
  let hasSentAgain = false;
  let isConnected = false;
  let retry: { user: unknown; end: Unsubscribe } | null = null;

  const hasUnsentEdits = () => edits.made > edits.sent;

  function noteEdit(): void {
    changes += 1;
    if (!accountId()) return;
    edits.made += 1;
    hasSentAgain = false;
    // A device that has not seen the account's list must not insist on its own.
    if (store.getState().listSource === 'account') service.setListUnsent(true);
  }

  /** Sends the list as it is stored by then, so that nothing which happens meanwhile is undone. */
  function push(): void {
    noteEdit();
    if (!accountId()) return;
    const isSameAccount = watchAccount();
    const send = async () => {
      const sending = edits.made;
      try {
        await sync.pushAddons(service.getInstalledAddons(), service.getListUpdatedAt());
        if (isSameAccount() && sending === edits.made) service.setListUnsent(false);
      } finally {
        if (isSameAccount()) edits.sent = Math.max(edits.sent, sending);
        // The account turns down a list that is older than its own, and tells nobody again what it has.
        if (isSameAccount() && pulls.isOwed && !hasUnsentEdits()) void pullAddons();
      }
    };
    sync.debouncedPush(send, 'addons');
  }

  async function pull(): Promise<void> {
    pulls.asked += 1;
    const isSameAccount = watchAccount();
    const own = { changes, pull: pulls.asked, isTooEarly: hasUnsentEdits() };
    const pulled = await sync.pullAddons();
    if (!isSameAccount() || own.pull < pulls.newestAnswered) return;
    pulls.newestAnswered = own.pull;
    store.setState({ listSource: 'account' });
    // An outage or the end of the page has cut a push off.
    if (service.isListUnsent() && !hasUnsentEdits() && !hasSentAgain) {
      push();
      hasSentAgain = true;
    }
    pulls.isOwed = hasUnsentEdits();
    if (pulls.isOwed) return;
    // The account may have answered before it got the last change.
    if (own.isTooEarly || own.changes !== changes) return pull();
    service.setListUnsent(false);
    await host.takeAccountList(pulled);
  }

  async function pullAddons(): Promise<boolean> {
    const isSameAccount = watchAccount();
    const finish = (pullFailed: boolean) => {
      if (!isSameAccount()) return;
      store.setState({ pullFailed });
      updateRetry();
    };
    return whileLoading(async () => {
      try {
        await pull();
        finish(false);
        return true;
      } catch (error) {
        if (isSameAccount()) console.warn('[Addon] Pull failed:', failureWords(error));
        finish(true);
        return false;
      }
    });
  }

  function updateRetry(): void {
    const user = isConnected && store.getState().pullFailed ? account.getState().user : null;
    if (user === (retry?.user ?? null)) return;
    retry?.end();
    retry = user && { user, end: startPullRetry({ ...services, pull: pullAddons }) };
  }

  async function onSyncEvent(event: AddonSyncEvent): Promise<void> {
    if (!accountId()) return;
    // Saving a list whose push was cut off would date it anew, and it would then beat all that others did since.
    const isCutOff = service.isListUnsent() && (hasSentAgain || !hasUnsentEdits());
    if (event.type === 'changed' || isCutOff) {
      await pullAddons();
      return;
    }
    const list = service.getInstalledAddons();
    const kept = list.filter((addon) => addonSyncId(addon) !== event.id);
    if (kept.length === list.length) return;
    // A pull that is under way may still bring it back.
    changes += 1;
    service.saveInstalledAddons(renumbered(kept));
    show();
  }

  /** What the account before had still to get is dropped. */
  function beginAccount(): void {
    edits.sent = edits.made;
    show({ pullFailed: false, listSource: 'cached' });
    if (accountId()) void pullAddons();
  }

  function connect(): Unsubscribe {
    isConnected = true;
    const end = services.subscribeAddonSync(onSyncEvent);
    return () => {
      isConnected = false;
      updateRetry();
      end();
    };
  }

  return { noteEdit, push, pullAddons, beginAccount, updateRetry, connect };
}
