import { createStore } from 'zustand/vanilla';
import type { ApiClient } from '#/core/requests/apiClient';
import { asRecord, textOrNull } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { confirmation } from '#/ui/dialogs/confirmation';
import type { DialogRequest } from '#/ui/dialogs/DialogProvider';
import { ShieldOff, Trash2 } from '#/ui/icons/icons';
import { readFriendsSnapshot, writeFriendsSnapshot } from '../friendsCache/friendsSnapshot';
import type { BlockedUser, Friend, SentFriendRequest } from '../partyProtocol';
import type { WatchPartyState } from '../partyState';
import { listOf } from '../rules/partyBarrier';
import { explainFriendsFailure, failureDialog } from './friendsFailure';

/** What the Friends screen loads itself. Friends and received requests are the party holder's. */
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
  party: { getState(): WatchPartyState };
  showDialog(request: DialogRequest): void;
  openLobby(): void;
}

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
      // What was cached stays.
      () => {},
    );
  const loadSent = () =>
    read<SentFriendRequest[]>('/friends/sent', (sent) => ({ sent: listOf(sent), sentLoaded: true }));
  const loadBlocked = () => read<BlockedUser[]>('/friends/blocked', (blocked) => ({ blocked: listOf(blocked) }));

  async function loadFriends(): Promise<void> {
    const { error } = await party.getState().loadFriends();
    const loadError = error ? explainFriendsFailure('load', error, t('~4lhzui')) : null;
    store.setState({ friendsLoaded: true, loadError });
  }
  const reload = () => Promise.all([loadFriends(), loadSent()]);

  /** No list changes before the backend has agreed. */
  function manage(stage: string, id: string, fallback: string, done: () => unknown) {
    const name = encodeURIComponent(id);
    const call = stage === 'remove' ? api.delete(`/friends/${name}`) : api.post(`/friends/${stage}/${name}`);
    return call.then(done, (error) =>
      showDialog(failureDialog(t('~1tp4cr3'), explainFriendsFailure(stage, error, fallback))),
    );
  }
  const confirm = (question: DialogRequest, label: string, onPress: () => void) =>
    showDialog(confirmation(question, label, onPress));

  return {
    store,
    reload,
    loadSent,
    load() {
      void reload();
      void loadBlocked();
      void read('/friends/code', (data) => ({ code: textOrNull(asRecord(data).friendCode) }));
    },
    accept: (id: string) => manage('accept', id, t('~p73ace'), loadFriends),
    decline: (id: string) => manage('decline', id, t('~1dzmwrl'), loadFriends),
    cancel: (id: string) =>
      manage('cancel', id, t('~n4yshz'), () =>
        keep({ sent: store.getState().sent.filter(({ friendshipId }) => friendshipId !== id) }),
      ),
    unblock: (id: string) =>
      manage('unblock', id, t('~1g0p465'), () =>
        keep({ blocked: store.getState().blocked.filter((user) => user.userId !== id) }),
      ),
    remove(friend: Friend) {
      const who = friend.username.trim();
      const title = who ? t('~7wwdm5', { who }) : t('~1xjltxb');
      const message = t('~116667b');
      confirm({ title, message, icon: Trash2 }, 'Remove', () => manage('remove', friend.userId, t('~1jee7ou'), reload));
    },
    block(friend: Friend) {
      const who = friend.username.trim();
      const title = who ? t('~1qju7s4', { who }) : t('~1qzb21n');
      const message = t('~15nbvmd');
      confirm({ title, message, icon: ShieldOff }, 'Block', () =>
        manage('block', friend.userId, t('~15wcmka'), () => Promise.all([reload(), loadBlocked()])),
      );
    },
  };
}
