import type { Store } from '../store/store';

export type Privacy = ReturnType<typeof createPrivacy>;

/** The privacy settings of accounts, and whether a profile shows its activity. */
export function createPrivacy(store: Store) {
  const switches = store.table<boolean>('privacy');
  const listeners = new Set<(accountId: string) => void>();

  function set(accountId: string, owner: string, name: string, isOn: boolean) {
    switches.set(owner, name, isOn);
    for (const listener of listeners) listener(accountId);
  }

  return {
    isActivityVisible: (profileId: string) => switches.get(profileId, 'activityVisible') ?? true,
    isFindableByName: (accountId: string) => switches.get(accountId, 'findableByName') ?? true,
    sharesKidsActivity: (accountId: string) => switches.get(accountId, 'shareKidsActivity') ?? false,
    setActivityVisible: (accountId: string, profileId: string, isOn: boolean) =>
      set(accountId, profileId, 'activityVisible', isOn),
    setFindableByName: (accountId: string, isOn: boolean) => set(accountId, accountId, 'findableByName', isOn),
    setSharesKidsActivity: (accountId: string, isOn: boolean) => set(accountId, accountId, 'shareKidsActivity', isOn),
    onChange: (listener: (accountId: string) => void) => void listeners.add(listener),
  };
}
