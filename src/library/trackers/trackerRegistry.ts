import { API_BASE_URL } from '#/core/constants';
import { type Message, message, t } from '#/i18n/messages';
import { launchSetting } from '#/platform/launch';
import type { TrackerLogoDescriptor } from './trackerLogoLayout';

/** The trackers' websites, with a trailing slash. By default these are pages of the backend. */
const SIMKL_WEB_URL = launchSetting('SIMKL_WEB_URL') ?? `${API_BASE_URL}/sites/simkl/`;
const PINDLE_WEB_URL = launchSetting('PINDLE_WEB_URL') ?? `${API_BASE_URL}/sites/pindle/`;

export type TrackerId = 'simkl' | 'pindle';

export interface TrackerSettings {
  importWatchedHistory?: boolean;
  syncWatchlist?: boolean;
}

export interface TrackerSummary {
  savedMovies: number;
  savedShows: number;
  watchedMovies: number;
  watchedShows: number;
  watchedEpisodes: number;
  watchedHours: number;
}

/** The state of a profile's account on a tracker, as sent by the backend. */
export interface TrackerStatus {
  /** Whether the backend offers this tracker. */
  configured: boolean;
  connected: boolean;
  /** False while the user has paused syncing. */
  enabled: boolean;
  username: string | null;
  profileUrl: string | null;
  accountType?: string | null;
  /** Whether the tracker's authorization has expired. */
  needsReauth: boolean;
  reconnectSuggested?: boolean;
  /** ISO; null until the first import is done. */
  lastSyncAt: string | null;
  lastError: string | null;
  stats: { summary?: TrackerSummary } | null;
  /** Missing settings count as on. */
  settings?: TrackerSettings;
}

type TrackerRowId = 'watching' | 'waiting' | 'watchlist' | 'hold' | 'watched' | 'dropped';

export interface TrackerStatusRow {
  /** The tracker's own name for the list. */
  status: string;
  rowId: TrackerRowId;
  /** Films with this status are in the row "Other". */
  seriesOnly?: boolean;
}

type AddressFor = (status: TrackerStatus | null) => string;

interface Credit<Address> {
  readonly text: string;
  url: Address;
}

/** Everything that differs between the trackers. */
export interface TrackerDescriptor {
  id: TrackerId;
  readonly name: string;
  /** Prefix of the tracker's routes on the backend. */
  routePrefix: string;
  logo: TrackerLogoDescriptor;
  /**
   * "pin": the user enters a code on the tracker's site. "browser": Kinzo opens a page of the tracker, where the user
   * grants access.
   */
  connect: 'pin' | 'browser';
  pollAfterBrowserConnect: boolean;
  /** Whether to list the tracker before the backend has confirmed that it offers it. */
  listedBeforeStatus: boolean;
  /** The library row for each of the tracker's lists. The first entry that fits a title is used. */
  statusRows: readonly TrackerStatusRow[];
  accountUrl: AddressFor;
  settingsCredit: Credit<AddressFor>;
  libraryCredit: Credit<string>;
  /** The setting that shows the tracker's titles on Home. */
  cwToggleKey: 'showSimklContinueWatchingOnHome' | 'showPindleContinueWatchingOnHome';
  showNewBadge: boolean;
  copy: {
    /** The name of the synced data, as used within a sentence. */
    dataNoun: () => string;
    reauth: () => string;
    connectHint: () => string;
    disconnectMessage: () => string;
    pinOpenLabel?: () => string;
  };
}

const withoutScheme = (address: string) => address.replace(/^https?:\/\//, '').replace(/\/$/, '');
const simklSite = withoutScheme(SIMKL_WEB_URL);

const credit = <Address>(text: Message, url: Address): Credit<Address> => ({
  get text() {
    return t(text);
  },
  url,
});

const simkl: TrackerDescriptor = {
  id: 'simkl',
  name: 'Simkl',
  routePrefix: '/simkl',
  logo: { kind: 'simkl-logo' },
  connect: 'pin',
  pollAfterBrowserConnect: false,
  listedBeforeStatus: true,
  statusRows: [
    { status: 'watching', rowId: 'watching', seriesOnly: true },
    { status: 'plantowatch', rowId: 'watchlist' },
    { status: 'hold', rowId: 'hold', seriesOnly: true },
    { status: 'dropped', rowId: 'dropped' },
    { status: 'completed', rowId: 'watched' },
  ],
  accountUrl: (status) => SIMKL_WEB_URL + encodeURIComponent(status?.username ?? ''),
  settingsCredit: credit(message('Watch data provided by Simkl'), (status) => simkl.accountUrl(status)),
  libraryCredit: credit(message('Your Simkl watch history, synced. Data by Simkl.'), SIMKL_WEB_URL),
  cwToggleKey: 'showSimklContinueWatchingOnHome',
  showNewBadge: false,
  copy: {
    dataNoun: () => t('watchlist, collection and progress'),
    reauth: () => t('Simkl authorization expired. Reconnect your account to keep syncing.'),
    connectHint: () =>
      t("You'll get a code to enter at {page}. Kinzo never sees your Simkl password.", { page: `${simklSite}/pin` }),
    disconnectMessage: () =>
      t(
        'Your Simkl watchlist, collection and imported watch history will be removed from this profile. You can reconnect any time.',
      ),
    pinOpenLabel: () => t('Open {name}', { name: `${simklSite}/pin` }),
  },
};

const pindle: TrackerDescriptor = {
  id: 'pindle',
  get name() {
    return t('Pindle');
  },
  routePrefix: '/pindle',
  logo: { kind: 'pindle-mark' },
  connect: 'browser',
  pollAfterBrowserConnect: true,
  listedBeforeStatus: false,
  statusRows: [
    { status: 'watching', rowId: 'watching' },
    { status: 'waiting', rowId: 'waiting' },
    { status: 'planning', rowId: 'watchlist' },
    { status: 'paused', rowId: 'hold' },
    { status: 'dropped', rowId: 'dropped' },
    { status: 'watched', rowId: 'watched' },
  ],
  accountUrl: (status) => status?.profileUrl || PINDLE_WEB_URL,
  settingsCredit: credit(message('Watch data from Pindle'), () => PINDLE_WEB_URL),
  libraryCredit: credit(message('Watch data from Pindle'), PINDLE_WEB_URL),
  cwToggleKey: 'showPindleContinueWatchingOnHome',
  showNewBadge: true,
  copy: {
    dataNoun: () => t('lists, watch history and progress'),
    reauth: () => t('Reconnect Pindle to keep syncing.'),
    connectHint: () =>
      t("You'll approve Kinzo on {site} in your browser. Kinzo never sees your Pindle password.", {
        site: withoutScheme(PINDLE_WEB_URL),
      }),
    disconnectMessage: () =>
      t('Your Pindle lists and imported watch history will be removed from this profile. You can reconnect any time.'),
  },
};

export const TRACKERS: Readonly<Record<TrackerId, TrackerDescriptor>> = { simkl, pindle };
/** In display order. */
export const TRACKER_LIST: readonly TrackerDescriptor[] = [simkl, pindle];

export interface TrackerListRow {
  rowId: TrackerRowId;
  title: Message;
  /** Omits titles in progress, which are shown elsewhere. */
  skipInProgress?: boolean;
  /** The default is `addedAt`. */
  sortBy?: 'lastWatchedAt';
}

export const TRACKER_LIST_ROWS: readonly TrackerListRow[] = [
  { rowId: 'watching', title: message('Watching'), skipInProgress: true, sortBy: 'lastWatchedAt' },
  { rowId: 'waiting', title: message('Up to date'), sortBy: 'lastWatchedAt' },
  { rowId: 'watchlist', title: message('Plan to watch') },
  { rowId: 'hold', title: message('On hold') },
  { rowId: 'watched', title: message('Watched'), sortBy: 'lastWatchedAt' },
  { rowId: 'dropped', title: message('Dropped') },
];

export const isTrackerListed = ({ listedBeforeStatus }: TrackerDescriptor, status: TrackerStatus | null): boolean =>
  listedBeforeStatus || status?.configured === true;

export function trackerConnectionValue(status: TrackerStatus | null, error: string | null): string {
  if (!status) return error ? t('Could not check') : t('Not connected');
  if (!status.configured) return t('Unavailable');
  if (!status.connected) return t('Not connected');
  if (status.needsReauth) return t('Reconnect needed');
  return status.enabled ? t('Connected') : t('Paused');
}

/** Whether the account was just linked. The backend imports its lists within about a minute. */
export const awaitingFirstImport = (status: TrackerStatus | null): boolean =>
  !!status?.connected && !status.needsReauth && !status.lastSyncAt;

export const BROWSER_CONNECT_POLL = { intervalMs: 3000, timeoutMs: 180_000 } as const;
export const FIRST_IMPORT_POLL = { intervalMs: 3000, tries: 20 } as const;

/** The result of one poll while the user approves Kinzo on the tracker's page. */
export function browserConnectPollStep(
  startedAt: number,
  now: number,
  status: TrackerStatus | null,
): 'connected' | 'expired' | 'wait' {
  if (status?.connected && !status.needsReauth) return 'connected';
  return now - startedAt >= BROWSER_CONNECT_POLL.timeoutMs ? 'expired' : 'wait';
}
