import { createStore } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import { apiErrorMessage } from '#/core/requests/apiErrorMessage';
import type { KeyValueStorage } from '#/core/storage';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import { askToConfirm } from '#/ui/dialogs/confirmation';
import type { DialogRequest } from '#/ui/dialogs/KinzoDialog';
import { failureStatus } from '../../failureStatus';
import { catchUpDescription, catchUpDismissKey, catchUpVisible, type TrackerCatchUpOffer } from '../trackerCatchUp';
import type { TrackerDescriptor, TrackerId } from '../trackerRegistry';
import type { TrackerPinStart, TrackerService } from '../trackerServices';
import type { TrackerState } from '../trackerStore';
import { pollApproval, pollPin } from './trackerPolling';

export interface TrackerPageState {
  pin: TrackerPinStart | null;
  hasCodeExpired: boolean;
  isStarting: boolean;
  /** Whether the tracker's page is open, on which the user can approve Kinzo. */
  isWaitingForApproval: boolean;
  sawNoApproval: boolean;
  offer: TrackerCatchUpOffer | null;
  isSending: boolean;
  isSent: boolean;
  catchUpError: string | null;
}

interface TrackerPageServices {
  info: TrackerDescriptor;
  profileId: string | null;
  service: Pick<TrackerService, 'startOAuth' | 'startPin' | 'pollPin'>;
  tracker: Pick<TrackerState, 'loadStatus' | 'loadLibrary'>;
  catchUp: {
    read(id: TrackerId): Promise<TrackerCatchUpOffer | null>;
    send(id: TrackerId): Promise<unknown>;
  };
  storage: Pick<KeyValueStorage, 'getItem' | 'setItem'>;
  clock: Clock;
  openLink(address: string): Promise<void>;
  showDialog(request: DialogRequest): void;
  /** Icon of the dialog that offers to send titles to the tracker. */
  catchUpIcon?: NonNullable<DialogRequest['icon']>;
}

const backendMessage = (failure: unknown) =>
  (failure as { response?: { data?: { message?: string } } } | null)?.response?.data?.message;

/** The state of a tracker's account page: links the account, and offers to send titles that exist only in the app. */
export function createTrackerPageStore(services: TrackerPageServices) {
  const { info, profileId, service, tracker, catchUp, storage, clock, openLink, showDialog, catchUpIcon } = services;
  const { id } = info;
  let isOpen = true;
  let endPolling: Unsubscribe = () => {};
  /** Set when the user links an account. A dialog then offers once to send it the titles that exist only in the app. */
  let asksAfterConnect = false;
  let readRun = 0;

  const store = createStore<TrackerPageState>(() => ({
    pin: null,
    hasCodeExpired: false,
    isStarting: false,
    isWaitingForApproval: false,
    sawNoApproval: false,
    offer: null,
    isSending: false,
    isSent: false,
    catchUpError: null,
  }));

  const refreshLibrary = () => tracker.loadLibrary({ background: true, refreshIfStale: true });

  function showPin(pin: TrackerPinStart): void {
    endPolling();
    // Clears `hasCodeExpired`, since the previous code may have expired during the request.
    store.setState({ pin, hasCodeExpired: false });
    if (!service.pollPin) return;
    endPolling = pollPin(clock, pin, service.pollPin, {
      async onConnected() {
        void refreshLibrary();
        // The code stays until the new status has loaded. Without it, the page would offer to connect again.
        await tracker.loadStatus();
        store.setState({ pin: null });
      },
      onExpired: () => store.setState({ hasCodeExpired: true }),
    });
  }

  function waitForApproval(): void {
    store.setState({ sawNoApproval: false, isWaitingForApproval: true });
    endPolling();
    endPolling = pollApproval(clock, tracker.loadStatus, (result) => {
      store.setState({ isWaitingForApproval: false, sawNoApproval: result === 'expired' });
      if (result === 'connected') void refreshLibrary();
    });
  }

  async function signInByBrowser(earlierFailure?: unknown): Promise<void> {
    const { name } = info;
    try {
      const { authorizationUrl } = await service.startOAuth();
      if (!isOpen) return;
      try {
        await openLink(authorizationUrl);
      } catch {
        // Safari opens a window only during a click, and the request has taken longer.
        const question = { title: t('Continue in your browser') };
        if (!(await askToConfirm(showDialog, question, t('Open {name}', { name })))) return;
        await openLink(authorizationUrl);
      }
      waitForApproval();
      if (info.pollAfterBrowserConnect) return;
      showDialog({
        title: t('Continue in your browser'),
        message: t('Authorize Kinzo on the {name} page that just opened, then return here and tap Sync Now.', { name }),
      });
    } catch (failure) {
      const message =
        backendMessage(failure) || apiErrorMessage(earlierFailure ?? failure, t('Something went wrong. Try again.'));
      if (isOpen) showDialog({ title: t('Could not start connection'), message });
    }
  }

  async function connect(): Promise<void> {
    asksAfterConnect = true;
    store.setState({ isStarting: true, hasCodeExpired: false });
    if (info.connect === 'pin' && service.startPin) {
      const pin = await service.startPin().catch((failure: unknown) => signInByBrowser(failure));
      if (pin && isOpen) showPin(pin);
    } else await signInByBrowser();
    store.setState({ isStarting: false });
  }

  async function sendCatchUp(): Promise<void> {
    const { isSending, isSent } = store.getState();
    if (isSending || isSent) return;
    store.setState({ isSending: true, catchUpError: null });
    try {
      await catchUp.send(id);
      store.setState({ isSent: true });
    } catch (failure) {
      store.setState({
        catchUpError: apiErrorMessage(failure, t('Could not send to {name}. Try again.', { name: info.name })),
      });
    }
    store.setState({ isSending: false });
  }

  /** Asks only once, whatever the user answers. */
  function askToCatchUp(offer: TrackerCatchUpOffer): void {
    if (!profileId || !catchUpVisible(offer)) return;
    const key = catchUpDismissKey(profileId, id);
    if (storage.getItem(key)) return;
    const { name } = info;
    const answered = () => storage.setItem(key, '1');
    showDialog({
      ...(catchUpIcon && { icon: catchUpIcon }),
      title: t('Bring {name} up to date', { name }),
      message: catchUpDescription(name, offer),
      actions: [
        { label: t('Not now'), onPress: answered },
        {
          label: t('Send to {name}', { name }),
          onPress() {
            answered();
            void sendCatchUp();
          },
        },
      ],
    });
  }

  /** Loads which titles can be sent to the tracker. `isReady`: the account is linked and its first import is done. */
  async function followLink(isReady: boolean): Promise<void> {
    const run = ++readRun;
    const isCurrent = () => isOpen && run === readRun;
    store.setState({ offer: null, isSent: false, catchUpError: null });
    if (!isReady || !profileId) return;
    try {
      const offer = await catchUp.read(id);
      if (!isCurrent()) return;
      store.setState({ offer });
      if (offer && asksAfterConnect) askToCatchUp(offer);
    } catch (failure) {
      const message = apiErrorMessage(failure, t('Could not check what to send to {name}.', { name: info.name }));
      if (isCurrent() && failureStatus(failure) !== 401) store.setState({ catchUpError: message });
    }
    if (isCurrent()) asksAfterConnect = false;
  }

  return {
    store,
    connect,
    sendCatchUp,
    followLink,
    /** Called when the page is shown. Returns a function to call when it closes. */
    open(): Unsubscribe {
      isOpen = true;
      void tracker.loadStatus();
      void refreshLibrary();
      return () => {
        isOpen = false;
        endPolling();
      };
    },
  };
}

export type TrackerPageStore = ReturnType<typeof createTrackerPageStore>;
