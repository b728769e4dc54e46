import { type ReactNode, useEffect, useState } from 'react';
import { systemClock } from '#/core/clock';
import { backendOnline } from '#/core/requests/backendOnline';
import { useAuthStore } from '#/core/session/AuthProvider';
import { useSettingsStore } from '#/core/settings/SettingsProvider';
import { createStoreContext } from '#/core/storeContext';
import { subscribeAddonSync } from '#/core/syncBuses';
import { addonService } from './addonService';
import { addonListSync } from './list/addonListSync';
import { createAddonStore } from './list/addonStore';
import type { AddonsState } from './list/addonStoreTypes';

const context = createStoreContext<AddonsState>('useAddons must be used within AddonProvider');

export const useAddons = context.useStoreContext;
export const useAddonsStore = context.useStoreApi;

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
      backendOnline,
    }),
  );
  useEffect(() => connect(), [connect]);
  return <context.StoreProvider store={store}>{children}</context.StoreProvider>;
}
