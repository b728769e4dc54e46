import { createStore } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import { apiErrorMessage } from '#/core/requests/apiErrorMessage';
import type { KeyValueStorage } from '#/core/storage';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import type { DialogRequest } from '#/ui/dialogs/KinzoDialog';
import { failureStatus } from '../../failureStatus';
import { catchUpDescription, catchUpDismissKey, catchUpVisible, type TrackerCatchUpOffer } from '../trackerCatchUp';
import type { TrackerDescriptor, TrackerId } from '../trackerRegistry';
import type { TrackerPinStart, TrackerService } from '../trackerServices';
import type { TrackerState } from '../trackerStore';
import { pollApproval, pollPin } from './trackerPolling';

export interface TrackerPageState {
  /** The code that the user is to type. */
  pin: TrackerPinStart | null;
  hasCodeExpired: boolean;
  isStarting: boolean;
  /** The tracker's page is open, and the user may approve us there. */
  isWaitingForApproval: boolean;
  sawNoApproval: boolean;
  offer: TrackerCatchUpOffer | null;
  isSending: boolean;
  isSent: boolean;
  catchUpError: string | null;
}

interface TrackerPageServices {
  info: TrackerDescriptor;
  /** The page is that of one profile. */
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
  /** Of the question whether to fill the account. */
  catchUpIcon?: NonNullable<DialogRequest['icon']>;
}

const backendWords = (failure: unknown) =>
  (failure as { response?: { data?: { message?: string } } } | null)?.response?.data?.message;

/** What goes on while a tracker's account page is open: the way to a link, and the offer to send what is only here. */
export function createTrackerPage(services: TrackerPageServices) {
  const { info, profileId, service, tracker, catchUp, storage, clock, openLink, showDialog, catchUpIcon } = services;
  const { id } = info;
  let isOpen = true;
  let endPolling: Unsubscribe = () => {};
  /** Whoever has just linked an account is asked once whether to fill it. */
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

  const showNews = () => tracker.loadLibrary({ background: true, refreshIfStale: true });

  function showPin(pin: TrackerPinStart): void {
    endPolling();
    // The former code may have expired while this one was on its way.
    store.setState({ pin, hasCodeExpired: false });
    if (!service.pollPin) return;
    endPolling = pollPin(clock, pin, service.pollPin, {
      async onConnected() {
        void showNews();
        // Until it is known, the page would offer to connect once more.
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
      if (result === 'connected') void showNews();
    });
  }

  async function signInByBrowser(earlierFailure?: unknown): Promise<void> {
    const { name } = info;
    try {
      const { authorizationUrl } = await service.startOAuth();
      if (!isOpen) return;
      await openLink(authorizationUrl);
      waitForApproval();
      if (info.pollAfterBrowserConnect) return;
      showDialog({
        title: t('Continue in your browser'),
        message: t('Authorize Kinzo on the {name} page that just opened, then return here and tap Sync Now.', { name }),
      });
    } catch (failure) {
      const message =
        backendWords(failure) || apiErrorMessage(earlierFailure ?? failure, t('Something went wrong. Try again.'));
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

  /** Whatever the answer, the question does not come again. */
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

  /** Once the link stands and its first import is done; before that there is nothing to offer. */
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
    /** The page is shown; the answer closes it. */
    open(): Unsubscribe {
      isOpen = true;
      void tracker.loadStatus();
      void showNews();
      return () => {
        isOpen = false;
        endPolling();
      };
    },
  };
}

export type TrackerPage = ReturnType<typeof createTrackerPage>;
