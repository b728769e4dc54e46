import { API_BASE_URL } from '#/core/constants';
import { type Message, message, t } from '#/i18n/messages';
import { launchSetting } from '#/platform/launch';
import type { TrackerLogoName } from './trackerLogoLayout';

/** The trackers' home pages. Each address ends in a slash. The account backend has some that stand in for them. */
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

/** How a profile's link to a tracker stands, as the account backend tells it. */
export interface TrackerStatus {
  /** Without it the backend does not offer this tracker. */
  configured: boolean;
  connected: boolean;
  /** False while the user has paused it. */
  enabled: boolean;
  username: string | null;
  profileUrl: string | null;
  accountType?: string | null;
  /** The tracker no longer lets us in. */
  needsReauth: boolean;
  reconnectSuggested?: boolean;
  /** ISO; null until the first import is done. */
  lastSyncAt: string | null;
  lastError: string | null;
  stats: { summary?: TrackerSummary } | null;
  /** What is missing counts as on. */
  settings?: TrackerSettings;
}

type TrackerRowId = 'watching' | 'waiting' | 'watchlist' | 'hold' | 'watched' | 'dropped';

export interface TrackerStatusRow {
  /** The tracker's own word. */
  status: string;
  rowId: TrackerRowId;
  /** Films with this word stand among the others. */
  seriesOnly?: boolean;
}

type AddressFor = (status: TrackerStatus | null) => string;

interface Credit<Address> {
  readonly text: string;
  url: Address;
}

/** All that tells one tracker from the other. */
export interface TrackerDescriptor {
  id: TrackerId;
  readonly name: string;
  /** Of the account backend's addresses for it. */
  routePrefix: string;
  logo: TrackerLogoName;
  /** By a code that the user types on the tracker's site, or on a page that we open. */
  connect: 'pin' | 'browser';
  pollAfterBrowserConnect: boolean;
  /** Shown in lists before the backend has said whether it offers the tracker. */
  listedBeforeStatus: boolean;
  /** The first that fits decides. */
  statusRows: readonly TrackerStatusRow[];
  accountUrl: AddressFor;
  settingsCredit: Credit<AddressFor>;
  libraryCredit: Credit<string>;
  /** The profile's setting for its titles on Home. */
  cwToggleKey: 'showSimklContinueWatchingOnHome' | 'showPindleContinueWatchingOnHome';
  showNewBadge: boolean;
  copy: {
    /** What comes from there. */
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
/** In the order of every list of them. */
export const TRACKER_LIST: readonly TrackerDescriptor[] = [simkl, pindle];

export interface TrackerListRow {
  rowId: TrackerRowId;
  title: Message;
  /** What the tracker shows as in progress is left out. */
  skipInProgress?: boolean;
  /** Else by when a title was added. */
  sortBy?: 'lastWatchedAt';
}

/** A tracker's rows in the library, in their order. */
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

/** A tracker's state in one word or two. */
export function trackerConnectionValue(status: TrackerStatus | null, error: string | null): string {
  if (!status) return error ? t('Could not check') : t('Not connected');
  if (!status.configured) return t('Unavailable');
  if (!status.connected) return t('Not connected');
  if (status.needsReauth) return t('Reconnect needed');
  return status.enabled ? t('Connected') : t('Paused');
}

/** A link that was just made. Its lists come within a minute or so. */
export const awaitingFirstImport = (status: TrackerStatus | null): boolean =>
  !!status?.connected && !status.needsReauth && !status.lastSyncAt;

export const BROWSER_CONNECT_POLL = { intervalMs: 3000, timeoutMs: 180_000 } as const;
export const FIRST_IMPORT_POLL = { intervalMs: 3000, tries: 20 } as const;

/** What to do after looking whether the user has approved us on the tracker's page. */
export function browserConnectPollStep(
  startedAt: number,
  now: number,
  status: TrackerStatus | null,
): 'connected' | 'expired' | 'wait' {
  if (status?.connected && !status.needsReauth) return 'connected';
  return now - startedAt >= BROWSER_CONNECT_POLL.timeoutMs ? 'expired' : 'wait';
}
