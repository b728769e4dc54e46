import { type ReactNode, useState } from 'react';
import { createHolder } from '#/core/holder';
import { createWatchPartyStore, type WatchPartyState } from './partyState';

const holder = createHolder<WatchPartyState>('useWatchParty must be used within WatchPartyProvider');

export const useWatchParty = holder.useHolder;
export const useWatchPartyStore = holder.useHolderStore;

export function WatchPartyProvider({ children }: { children: ReactNode }) {
  const [store] = useState(createWatchPartyStore);
  return <holder.HolderProvider store={store}>{children}</holder.HolderProvider>;
}
