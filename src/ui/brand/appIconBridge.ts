import { t } from '#/i18n/messages';
import { nativeModules } from '#/platform/device/nativeModules';
import { provideFavicons } from '#/platform/pictures/favicon';
import { type AppIconId, DEFAULT_APP_ICON, normalizeAppIcon } from './appIcons';
import { brandImage } from './brandImages';

provideFavicons((id) => brandImage('icon', normalizeAppIcon(id)).uri);

const native = nativeModules.KinzoAppIcon;
let launchIcon: AppIconId | undefined;

export const appIconSupported: boolean = typeof native?.setIcon === 'function';

/** The current icon; null if the device doesn't report it. */
export async function getAppIcon(): Promise<AppIconId | null> {
  try {
    return native?.getIcon ? normalizeAppIcon(await native.getIcon()) : null;
  } catch {
    return null;
  }
}

/** Returns the icon that is then active. */
export async function setAppIcon(id: AppIconId): Promise<AppIconId> {
  if (!native?.setIcon) throw new Error(t('App icon switching is not available on this device.'));
  return normalizeAppIcon(await native.setIcon(id));
}

function readLaunchIcon(): AppIconId {
  try {
    return normalizeAppIcon(native?.getLaunchIcon?.());
  } catch {
    return DEFAULT_APP_ICON;
  }
}

/** The icon that the app was started with; it stays the same for the whole run. */
export function getLaunchIconSync(): AppIconId {
  launchIcon ??= readLaunchIcon();
  return launchIcon;
}

export function notifyLaunchLogoReady(): void {
  try {
    native?.launchLogoReady?.();
  } catch {
    // The native launch screen closes after a timeout anyway.
  }
}
