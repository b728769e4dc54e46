import { type ReactNode, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { systemClock } from '#/core/clock';
import { backendOnline } from '#/core/requests/backendOnline';
import { useAuthStore } from '#/core/session/AuthProvider';
import { storage } from '#/core/storage';
import { createStoreContext } from '#/core/storeContext';
import { subscribeProfileSync } from '#/core/syncBuses';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { ShieldCheck } from '#/ui/icons/icons';
import { useProfilesStore } from '../ProfileProvider';
import { PinManagerModal } from './PinManagerModal';
import { PinVerifyModal } from './PinVerifyModal';
import { pinResetThrottle } from './pinResetThrottle';
import { pinService } from './pinService';
import { createPinStore, type ParentalPinState } from './pinStore';

const context = createStoreContext<ParentalPinState>('useParentalPin must be used within ParentalPinProvider');

export const useParentalPin = context.useStoreContext;

/** Renders the two PIN dialogs above the whole app, since any screen can ask for the PIN. */
export function ParentalPinProvider({ children }: { children: ReactNode }) {
  const account = useAuthStore();
  const profiles = useProfilesStore();
  const { showDialog } = useDialog();
  const [{ store, connect, question, manager }] = useState(() =>
    createPinStore({
      service: pinService,
      storage,
      clock: systemClock,
      backendOnline,
      throttle: pinResetThrottle,
      account,
      profiles,
      subscribeProfileSync,
      showMessage: (message) => showDialog({ title: t('Parental PIN'), message, icon: ShieldCheck }),
    }),
  );
  const canManagePin = useStore(store, (state) => state.canManagePin);
  useEffect(() => connect(), [connect]);
  return (
    <context.StoreProvider store={store}>
      {children}
      <PinVerifyModal question={question} canManagePin={canManagePin} />
      <PinManagerModal manager={manager} canManagePin={canManagePin} />
    </context.StoreProvider>
  );
}
