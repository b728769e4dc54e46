import { keyValueStore } from '#/platform/storage/store';

/** Information about the device. Unknown values are undefined. */
export interface DeviceInfo {
  model: string | undefined;
  osVersion: string | undefined;
  /** The platform's version as a number, for feature checks. */
  platformVersion: number;
  /** In bytes. Browsers only report a rough value. */
  totalMemory?: number;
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
  // The API level of Android 15, since current browsers support the same features, such as live blur.
  platformVersion: 35,
  totalMemory: browser.deviceMemory && browser.deviceMemory * 2 ** 30,
  appVersion: __APP_VERSION__,
  isDevelopmentBuild: __DEV__,
};

async function readAgent(agent: UserAgentData): Promise<void> {
  // The list also contains a made-up brand, such as "Not A Brand".
  const brand = agent.brands.find((one) => !/not.?a.?brand/i.test(one.brand.replace(/\W/g, '')))?.brand;
  deviceInfo.model = `${brand ?? 'Browser'} on ${agent.platform}`;
  deviceInfo.osVersion = agent.platform;
  const { model, platformVersion } = await agent.getHighEntropyValues(['model', 'platformVersion']);
  if (model) deviceInfo.model = model;
  if (platformVersion) deviceInfo.osVersion = `${agent.platform} ${platformVersion}`;
}

const agent = (browser as { userAgentData?: UserAgentData }).userAgentData;
// `readAgent` first sets less precise values, which stay if the browser refuses to give details.
if (agent) readAgent(agent).catch(() => {});

const TIMES_KEY = 'device.installTimes';

/** Timestamps of the first run of the app in this browser, and of the first run of its current version. */
export function installTimes(now = Date.now()): { firstInstall: number; lastUpdate: number } {
  const stored = JSON.parse(keyValueStore.getString(TIMES_KEY) ?? 'null');
  if (stored?.version === deviceInfo.appVersion) return stored;
  const times = { firstInstall: stored?.firstInstall ?? now, lastUpdate: now, version: deviceInfo.appVersion };
  keyValueStore.set(TIMES_KEY, JSON.stringify(times));
  return times;
}
