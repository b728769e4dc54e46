import { createStore, type StoreApi } from 'zustand/vanilla';
import { systemClock, withinBudget } from '#/core/clock';
import type { ApiClient } from '#/core/requests/apiClient';
import { asRecord, textOrNull } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { confirmation } from '#/ui/dialogs/confirmation';
import type { DialogRequest } from '#/ui/dialogs/DialogProvider';
import { ShieldOff, Trash2 } from '#/ui/icons/icons';
import { readFriendsSnapshot, writeFriendsSnapshot } from '../friendsCache/friendsSnapshot';
import type { BlockedUser, Friend, SentFriendRequest } from '../partyProtocol';
import type { WatchPartyState } from '../partyState';
import { asArray } from '../rules/startGate';
import { explainFriendsFailure, failureDialog } from './friendsFailure';

/** Lists that the Friends screen loads itself. Friends and received requests are in the party store. */
export interface FriendsLists {
  code: string | null;
  sent: SentFriendRequest[];
  blocked: BlockedUser[];
  friendsLoaded: boolean;
  sentLoaded: boolean;
  loadError: string | null;
}

export interface FriendsServices {
  userId: string;
  api: Pick<ApiClient, 'get' | 'post' | 'delete'>;
  party: Pick<StoreApi<WatchPartyState>, 'getState' | 'subscribe'>;
  showDialog(request: DialogRequest): void;
  openLobby(): void;
}

const RELOAD_TIMEOUT_MS = 10_000;

export type FriendsStore = ReturnType<typeof createFriendsStore>;

export function createFriendsStore({ userId, api, party, showDialog }: FriendsServices) {
  const snapshot = readFriendsSnapshot(userId);
  const store = createStore<FriendsLists>(() => ({
    code: snapshot?.code ?? null,
    sent: snapshot?.sent ?? [],
    blocked: snapshot?.blocked ?? [],
    friendsLoaded: snapshot !== null,
    sentLoaded: snapshot !== null,
    loadError: null,
  }));

  function keep(lists: Partial<FriendsLists>): void {
    store.setState(lists);
    writeFriendsSnapshot(userId, lists);
  }
  const read = <Data>(path: string, listsOf: (data: Data | undefined) => Partial<FriendsLists>) =>
    api.get<Data>(path).then(
      ({ data }) => keep(listsOf(data.data)),
      // On failure, the cached list stays.
      () => {},
    );
  const loadSent = () =>
    read<SentFriendRequest[]>('/friends/sent', (sent) => ({ sent: asArray(sent), sentLoaded: true }));
  const loadBlocked = () => read<BlockedUser[]>('/friends/blocked', (blocked) => ({ blocked: asArray(blocked) }));

  async function loadFriends(): Promise<void> {
    const { error } = await party.getState().loadFriends();
    const loadError = error ? explainFriendsFailure('load', error, t('Could not load your friends.')) : null;
    store.setState({ friendsLoaded: true, loadError });
  }
  const reload = () => Promise.all([loadFriends(), loadSent()]);

  /** Changes a friendship, request or block. The lists change only after the backend has confirmed it. */
  function manage(stage: keyof typeof isDone, id: string, fallback: string, done: () => unknown) {
    const name = encodeURIComponent(id);
    const call = stage === 'remove' ? api.delete(`/friends/${name}`) : api.post(`/friends/${stage}/${name}`);
    return call.then(done, async (error) => {
      const message = explainFriendsFailure(stage, error, fallback);
      // The request may have succeeded although its response was lost, so this checks the reloaded lists.
      await withinBudget(Promise.all([reload(), loadBlocked()]), RELOAD_TIMEOUT_MS, systemClock);
      if (!isDone[stage](id)) showDialog(failureDialog(t('Error'), message));
    });
  }
  const isDone = {
    accept: (id: string) => party.getState().friends.some(({ friendshipId }) => friendshipId === id),
    decline: (id: string) => !party.getState().friendRequests.some(({ friendshipId }) => friendshipId === id),
    cancel: (id: string) => !store.getState().sent.some(({ friendshipId }) => friendshipId === id),
    remove: (id: string) => !party.getState().friends.some(({ userId }) => userId === id),
    block: (id: string) => store.getState().blocked.some(({ userId }) => userId === id),
    unblock: (id: string) => !store.getState().blocked.some(({ userId }) => userId === id),
  };
  const confirm = (question: DialogRequest, label: string, onPress: () => void) =>
    showDialog(confirmation(question, label, onPress));

  return {
    store,
    reload,
    /** Called when the party store has reloaded the friends, for example after a lost connection. */
    onFriendsReloaded() {
      store.setState({ loadError: null });
      // A friend who has just accepted is no longer among the sent requests.
      void loadSent();
    },
    load() {
      void reload();
      void loadBlocked();
      void read('/friends/code', (data) => ({ code: textOrNull(asRecord(data).friendCode) }));
    },
    accept: (id: string) => manage('accept', id, t('Failed to accept request'), loadFriends),
    decline: (id: string) => manage('decline', id, t('Failed to decline request'), loadFriends),
    cancel: (id: string) =>
      manage('cancel', id, t('Failed to cancel request'), () =>
        keep({ sent: store.getState().sent.filter(({ friendshipId }) => friendshipId !== id) }),
      ),
    unblock: (id: string) =>
      manage('unblock', id, t('Failed to unblock user'), () =>
        keep({ blocked: store.getState().blocked.filter((user) => user.userId !== id) }),
      ),
    remove(friend: Friend) {
      const who = friend.username.trim();
      const title = who ? t('Remove {who} as a friend?', { who }) : t('Remove this friend?');
      const message = t('You can add each other again later with a friend code.');
      confirm({ title, message, icon: Trash2 }, t('Remove'), () =>
        manage('remove', friend.userId, t('Failed to remove friend'), reload),
      );
    },
    block(friend: Friend) {
      const who = friend.username.trim();
      const title = who ? t('Block {who}?', { who }) : t('Block this person?');
      const message = t(
        "They won't be able to see your activity, invite you or contact you. You can unblock them later.",
      );
      confirm({ title, message, icon: ShieldOff }, t('Block'), () =>
        manage('block', friend.userId, t('Failed to block user'), () => Promise.all([reload(), loadBlocked()])),
      );
    },
  };
}
