import { type ReactNode, useEffect, useState } from 'react';
import { systemClock } from '#/core/clock';
import { createHolder } from '#/core/holder';
import { accountReach } from '#/core/requests/accountReach';
import { useAuthStore } from '#/core/session/AuthProvider';
import { useSettingsStore } from '#/core/settings/SettingsProvider';
import { subscribeAddonSync } from '#/core/syncBuses';
import { addonService } from './addonService';
import { addonListSync } from './list/addonListSync';
import { createAddonStore } from './list/addonStore';
import type { AddonsState } from './list/addonStoreTypes';

const holder = createHolder<AddonsState>('useAddons must be used within AddonProvider');

export const useAddons = holder.useHolder;
export const useAddonsStore = holder.useHolderStore;

export function AddonProvider({ children }: { children: ReactNode }) {
  const account = useAuthStore();
  const settings = useSettingsStore();
  const [{ store, connect }] = useState(() =>
    createAddonStore({
      service: addonService,
      sync: addonListSync,
      account,
      settings,
      subscribeAddonSync,
      clock: systemClock,
      reach: accountReach,
    }),
  );
  useEffect(() => connect(), [connect]);
  return <holder.HolderProvider store={store}>{children}</holder.HolderProvider>;
}
