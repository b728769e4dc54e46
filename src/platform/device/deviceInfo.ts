import { keyValueStore } from '#/platform/storage/store';

/** What the device says of itself; a fact that it does not tell is undefined. */
export interface DeviceInfo {
  model: string | undefined;
  osVersion: string | undefined;
  /** The platform's version as a number, the way feature checks ask for it. */
  platformVersion: number;
  /** Bytes of memory; browsers tell it coarsely. */
  totalMemory?: number | undefined;
  appVersion: string;
  isDevelopmentBuild: boolean;
}

interface UserAgentData {
  platform: string;
  brands: { brand: string; version: string }[];
  getHighEntropyValues(names: string[]): Promise<{ model?: string; platformVersion?: string }>;
}

const browser = typeof navigator === 'undefined' ? {} : (navigator as { deviceMemory?: number });

export const deviceInfo: DeviceInfo = {
  model: undefined,
  osVersion: undefined,
  // A current browser can do what the newest phones can, the live blur above all.
  platformVersion: 35,
  totalMemory: browser.deviceMemory && browser.deviceMemory * 2 ** 30,
  appVersion: __APP_VERSION__,
  isDevelopmentBuild: __DEV__,
};

async function readAgent(agent: UserAgentData): Promise<void> {
  // Browsers put an invented brand among the true ones.
  const brand = agent.brands.find((one) => !/not.?a.?brand/i.test(one.brand.replace(/\W/g, '')))?.brand;
  deviceInfo.model = `${brand ?? 'Browser'} on ${agent.platform}`;
  deviceInfo.osVersion = agent.platform;
  const { model, platformVersion } = await agent.getHighEntropyValues(['model', 'platformVersion']);
  if (model) deviceInfo.model = model;
  if (platformVersion) deviceInfo.osVersion = `${agent.platform} ${platformVersion}`;
}

const agent = (browser as { userAgentData?: UserAgentData }).userAgentData;
// Both facts stay as they are when the browser keeps them to itself.
if (agent) readAgent(agent).catch(() => {});

const TIMES_KEY = 'device.installTimes';

/** When the app first ran in this browser, and when its present version did, in ms. */
export function installTimes(now = Date.now()): { firstInstall: number; lastUpdate: number } {
  const stored = JSON.parse(keyValueStore.getString(TIMES_KEY) ?? 'null');
  if (stored?.version === deviceInfo.appVersion) return stored;
  const times = { firstInstall: stored?.firstInstall ?? now, lastUpdate: now, version: deviceInfo.appVersion };
  keyValueStore.set(TIMES_KEY, JSON.stringify(times));
  return times;
}
