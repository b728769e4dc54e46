import { reloadWhenFree } from './reload';
import type { SettingName } from './settingNames';
import { createListeners, type Unsubscribe } from './subscription';

interface Launch {
  /** Path prefix of the companion's endpoints. Contains its secret. */
  device: string;
  /** Further origins of the companion, since a browser opens only six connections to each. */
  lanes: string[];
  settings: Partial<Record<SettingName, string>>;
}

function parseLaunch(text: string | null | undefined): Launch | null {
  return text ? (JSON.parse(text) as Launch) : null;
}

function readLaunch(): Launch {
  const element = typeof document === 'undefined' ? null : document.getElementById('launch');
  return parseLaunch(element?.textContent) ?? { device: '/device', lanes: [], settings: {} };
}

let launch = readLaunch();

/** A setting that was passed when Kinzo was started. */
export function launchSetting(name: SettingName): string | undefined {
  return launch.settings[name];
}

/** URL of a companion endpoint, for example `companionUrl('/http')`. */
export function companionUrl(path: string): string {
  return launch.device + path;
}

const RETRY_MS = 1000;

const onlineChanged = createListeners<[boolean]>('companion');
let isOnline = true;

function setOnline(next: boolean): void {
  if (next === isOnline) return;
  isOnline = next;
  onlineChanged.emit(next);
}

/** Whether the companion responded to the last request. */
export const isCompanionOnline = (): boolean => isOnline;

/** Checks whether the companion is running, and updates `isCompanionOnline`. */
export const checkCompanion = (): Promise<void> => renewLaunch().catch(() => {});

/**
 * Calls `listener` with whether the companion is running, now and after every change. A shutdown is noticed at the next
 * request.
 */
export function watchCompanion(listener: (isOnline: boolean) => void): Unsubscribe {
  const end = onlineChanged.add(listener);
  const clock = setInterval(() => isOnline || checkCompanion(), RETRY_MS);
  listener(isOnline);
  return () => {
    clearInterval(clock);
    end();
  };
}

/**
 * Whether this page runs the version that is served now. Looks at all scripts, since browser extensions may have added
 * some.
 */
function isCurrentVersion(served: Document): boolean {
  const code = served.querySelector('script[type="module"][src]')?.getAttribute('src');
  return document.querySelector(`script[src="${code}"]`) !== null;
}

let renewal: Promise<void> | null = null;

/** Fetches the page again for the companion's current secret and origins, which change when it restarts. */
function renewLaunch(): Promise<void> {
  // With the origin, because a path such as "//host/" would be read as a host.
  renewal ??= fetch(location.origin + location.pathname, { cache: 'no-store' })
    .then((response) => response.text())
    .then((page) => {
      const served = new DOMParser().parseFromString(page, 'text/html');
      const next = parseLaunch(served.getElementById('launch')?.textContent);
      if (next) {
        // The app has already read its settings, so changed ones need a reload.
        const isOutdated =
          JSON.stringify(next.settings) !== JSON.stringify(launch.settings) || !isCurrentVersion(served);
        launch = next;
        if (isOutdated) reloadWhenFree();
      }
      setOnline(true);
    })
    .catch((error: unknown) => {
      setOnline(false);
      throw error;
    })
    .finally(() => {
      renewal = null;
    });
  return renewal;
}

const openRequests = new Map<string, number>();
const load = (origin: string) => openRequests.get(origin) ?? 0;

/** Origins that the browser or a security tool doesn't let the page reach. */
const blockedOrigins = new Set<string>();

/** Returns '', the page's own origin, if no other one can be reached. */
function leastBusyOrigin(): string {
  const open = launch.lanes.filter((origin) => !blockedOrigins.has(origin));
  return open.reduce((best, other) => (load(other) < load(best) ? other : best), open[0] ?? '');
}

/** Whether the page can't reach an origin of the companion. Only valid while the companion is running. */
async function isBlocked(origin: string): Promise<boolean> {
  if (origin === '') return false;
  if (!blockedOrigins.has(origin)) await fetch(origin + launch.device).catch(() => blockedOrigins.add(origin));
  return blockedOrigins.has(origin);
}

interface CompanionResponse {
  response: Response;
  /** Must be called once the body is read or no longer needed. */
  done(): void;
}

async function sendOnce(path: string, init: RequestInit, origin = leastBusyOrigin()): Promise<CompanionResponse> {
  openRequests.set(origin, load(origin) + 1);
  let open = true;
  const done = () => {
    if (open) openRequests.set(origin, load(origin) - 1);
    open = false;
  };
  try {
    const response = await fetch(origin + companionUrl(path), { method: 'POST', ...init });
    setOnline(true);
    return { response, done };
  } catch (error) {
    done();
    throw error;
  }
}

/**
 * Sends a request to the companion. If the companion has restarted, this page has an old secret and perhaps old ports.
 * The request then fails before it has any effect, so it is safe to send it again with the new ones.
 */
export async function fetchCompanion(path: string, init: RequestInit = {}): Promise<CompanionResponse> {
  const usedPrefix = launch.device;
  const origin = leastBusyOrigin();
  const response = await sendOnce(path, init, origin).catch((error: unknown) => error as Error);
  const refused = !(response instanceof Error) && response.response.headers.get('x-device') === 'other-start';
  if (refused || (response instanceof Error && !init.signal?.aborted)) {
    if (launch.device === usedPrefix) await renewLaunch().catch(() => {});
    if (launch.device !== usedPrefix) {
      if (refused) response.done();
      return sendOnce(path, init);
    }
    if (isOnline && !refused && (await isBlocked(origin))) return sendOnce(path, init, '');
  }
  if (response instanceof Error) throw response;
  return response;
}
