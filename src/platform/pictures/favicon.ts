import type { NativeModules } from '#/platform/device/nativeModules';
import { keyValueStore } from '#/platform/storage/store';

type AppIconModule = NonNullable<NativeModules['KinzoAppIcon']>;

const KEY = 'device.appIcon';
const DEFAULT_ICON = 'nimbo';

let launchIcon: string | undefined;
let addressOf: ((id: string) => string) | undefined;

function chosenIcon(): string {
  return keyValueStore.getString(KEY) ?? DEFAULT_ICON;
}

function showInTab(id: string): void {
  if (!addressOf || typeof document === 'undefined') return;
  const old = document.querySelector<HTMLLinkElement>('link[rel="icon"]');
  const link = old ?? document.head.appendChild(document.createElement('link'));
  link.rel = 'icon';
  link.href = addressOf(id);
}

/** Shows the chosen app icon in the browser's tab, since a page can't change the icon on a phone's home screen. */
export const favicon: AppIconModule = {
  async setIcon(id) {
    launchIcon ??= chosenIcon();
    keyValueStore.set(KEY, id);
    showInTab(id);
    return id;
  },
  getIcon: async () => chosenIcon(),
  getLaunchIcon: () => {
    launchIcon ??= chosenIcon();
    return launchIcon;
  },
  launchLogoReady() {},
};

/** Sets the function that returns an icon's URL, and shows the chosen icon. */
export function provideFavicons(address: (id: string) => string): void {
  addressOf = address;
  showInTab(chosenIcon());
}
