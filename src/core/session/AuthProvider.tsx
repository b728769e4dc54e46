import { type ReactNode, useEffect, useState } from 'react';
import { systemClock } from '#/core/clock';
import { onNetworkReturn } from '#/core/network';
import { backendOnline } from '#/core/requests/backendOnline';
import { wipeAllMediaServerSecrets } from '#/core/servers/mediaServerSecrets';
import { storage } from '#/core/storage';
import { createStoreContext } from '#/core/storeContext';
import { authService } from './authService';
import { type AuthState, createAuthStore } from './authStore';
import { startForegroundRefresh } from './tokenRefresh';

const context = createStoreContext<AuthState>('useAuth must be used within AuthProvider');

export const useAuth = context.useStoreContext;
export const useAuthStore = context.useStoreApi;

export function AuthProvider({ children }: { children: ReactNode }) {
  const [{ store, connect }] = useState(() =>
    createAuthStore({
      auth: authService,
      storage,
      clock: systemClock,
      backendOnline,
      startForegroundRefresh,
      onNetworkReturn,
      wipeMediaServerSecrets: wipeAllMediaServerSecrets,
    }),
  );
  useEffect(() => connect(), [connect]);
  useEffect(() => backendOnline.connect(), []);
  return <context.StoreProvider store={store}>{children}</context.StoreProvider>;
}
