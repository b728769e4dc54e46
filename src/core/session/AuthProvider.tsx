import { type ReactNode, useEffect, useState } from 'react';
import { systemClock } from '#/core/clock';
import { createHolder } from '#/core/holder';
import { onNetworkReturn } from '#/core/network';
import { accountReach } from '#/core/requests/accountReach';
import { wipeAllMediaServerSecrets } from '#/core/servers/mediaServerSecrets';
import { storage } from '#/core/storage';
import { authService } from './authService';
import { type AuthState, createAuthStore } from './authStore';
import { startForegroundRefresh } from './tokenRefresh';

const holder = createHolder<AuthState>('useAuth must be used within AuthProvider');

export const useAuth = holder.useHolder;
export const useAuthStore = holder.useHolderStore;

export function AuthProvider({ children }: { children: ReactNode }) {
  const [{ store, connect }] = useState(() =>
    createAuthStore({
      auth: authService,
      storage,
      clock: systemClock,
      reach: accountReach,
      startForegroundRefresh,
      onNetworkReturn,
      wipeMediaServerSecrets: wipeAllMediaServerSecrets,
    }),
  );
  useEffect(() => connect(), [connect]);
  useEffect(() => accountReach.connect(), []);
  return <holder.HolderProvider store={store}>{children}</holder.HolderProvider>;
}
