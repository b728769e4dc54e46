import { reloadWhenFree } from './reload';
import type { SettingName } from './settingNames';
import { createListeners, type Unsubscribe } from './subscription';

interface Launch {
  /** Where the companion's own addresses begin. */
  device: string;
  /** Further addresses of the companion; a browser opens only six connections to each. */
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

/** A setting that was given when Kinzo was started. */
export function launchSetting(name: SettingName): string | undefined {
  return launch.settings[name];
}

/** An address of the companion, for example `deviceAddress('/http')`. */
export function deviceAddress(path: string): string {
  return launch.device + path;
}

const LOOK_AGAIN_MS = 1000;

const reachChanged = createListeners<[boolean]>('companion');
let isInReach = true;

function noteReach(next: boolean): void {
  if (next === isInReach) return;
  isInReach = next;
  reachChanged.emit(next);
}

/** As the last request has found it. */
export const isCompanionInReach = (): boolean => isInReach;

/** Finds out whether the companion runs, for `isCompanionInReach`. */
export const checkCompanion = (): Promise<void> => renewLaunch().catch(() => {});

/** Told whether the companion runs, now and after every change. That it has ended shows with the next request. */
export function watchCompanion(listener: (isInReach: boolean) => void): Unsubscribe {
  const end = reachChanged.add(listener);
  const clock = setInterval(() => isInReach || checkCompanion(), LOOK_AGAIN_MS);
  listener(isInReach);
  return () => {
    clearInterval(clock);
    end();
  };
}

/** Whether this page runs the code that is served now. An extension of the browser may have put scripts of its own here. */
function isOfVersion(served: Document): boolean {
  const code = served.querySelector('script[type="module"][src]')?.getAttribute('src');
  return document.querySelector(`script[src="${code}"]`) !== null;
}

let renewal: Promise<void> | null = null;

/** Reads the secret of the companion's present start out of the page as it is served now. */
function renewLaunch(): Promise<void> {
  // A path alone may name a host: "//host/".
  renewal ??= fetch(location.origin + location.pathname, { cache: 'no-store' })
    .then((response) => response.text())
    .then((page) => {
      const served = new DOMParser().parseFromString(page, 'text/html');
      const next = parseLaunch(served.getElementById('launch')?.textContent);
      if (next) {
        // The app has read its settings when it loaded.
        const isOutdated = JSON.stringify(next.settings) !== JSON.stringify(launch.settings) || !isOfVersion(served);
        launch = next;
        if (isOutdated) reloadWhenFree();
      }
      noteReach(true);
    })
    .catch((error: unknown) => {
      noteReach(false);
      throw error;
    })
    .finally(() => {
      renewal = null;
    });
  return renewal;
}

const underWay = new Map<string, number>();
const load = (lane: string) => underWay.get(lane) ?? 0;

/** A browser, or what guards it, may let a page ask its own address alone. */
const blockedLanes = new Set<string>();

/** The page's own address, which is '', where it can reach no other. */
function leastBusyLane(): string {
  const open = launch.lanes.filter((lane) => !blockedLanes.has(lane));
  return open.reduce((best, other) => (load(other) < load(best) ? other : best), open[0] ?? '');
}

/** To be asked while the companion runs. Nothing that was sent to a blocked address has arrived there. */
async function isBlocked(lane: string): Promise<boolean> {
  if (lane === '') return false;
  if (!blockedLanes.has(lane)) await fetch(lane + launch.device).catch(() => blockedLanes.add(lane));
  return blockedLanes.has(lane);
}

interface DeviceResponse {
  response: Response;
  /** To be called once the body is read or given up. */
  done(): void;
}

async function askOnce(path: string, init: RequestInit, lane = leastBusyLane()): Promise<DeviceResponse> {
  underWay.set(lane, load(lane) + 1);
  let open = true;
  const done = () => {
    if (open) underWay.set(lane, load(lane) - 1);
    open = false;
  };
  try {
    const response = await fetch(lane + deviceAddress(path), { method: 'POST', ...init });
    noteReach(true);
    return { response, done };
  } catch (error) {
    done();
    throw error;
  }
}

/**
 * Asks the companion. A page that outlives a restart of the companion holds an old secret and perhaps old ports.
 * The companion then refuses, or nobody is there, before anything is done: so the request is safe to send again.
 */
export async function askDevice(path: string, init: RequestInit = {}): Promise<DeviceResponse> {
  const askedDevice = launch.device;
  const lane = leastBusyLane();
  const response = await askOnce(path, init, lane).catch((error: unknown) => error as Error);
  const refused = !(response instanceof Error) && response.response.headers.get('x-device') === 'other-start';
  if (refused || (response instanceof Error && !init.signal?.aborted)) {
    if (launch.device === askedDevice) await renewLaunch().catch(() => {});
    if (launch.device !== askedDevice) {
      if (refused) response.done();
      return askOnce(path, init);
    }
    if (isInReach && !refused && (await isBlocked(lane))) return askOnce(path, init, '');
  }
  if (response instanceof Error) throw response;
  return response;
}
