import { t } from '#/i18n/messages';

/** Neither the digest nor the signer of the package could be checked. Downloading it again would not help. */
export class UnverifiedPackageError extends Error {
  override name = 'UnverifiedPackageError';
}

export const messageOf = (error: unknown, fallback: string) => (error instanceof Error && error.message) || fallback;

export const isPermissionFailure = (message: string) =>
  /Allow Kinzo|unknown app|REQUEST_INSTALL_PACKAGES/.test(message);

/** Texts for the status codes of Android's installer. */
export function installResultText(code: number): string {
  switch (code) {
    case -7:
      return t("The update can't be installed over the current app (signature mismatch).");
    case -4:
      return t('Not enough storage space to install the update.');
    case -12:
      return t('The update needs a newer Android version than this device has.');
    case -25:
      return t('The update is older than the installed version.');
    case -15:
      return t("The update is a test build and can't be installed this way.");
    case -21:
    case -22:
      return t("The device couldn't verify the update. Please try again.");
    case -2:
    case -23:
      return t('The update file is invalid. Please download it again.');
    default:
      return t('The update could not be installed (error {code}).', { code: String(code) });
  }
}

/** Describes a package's source for an error report, without its URL. */
export function updateSourceContext(address: string, updateHost: string | undefined): string {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (!url?.hostname) return 'host=unknown';
  const isOwn = updateHost && `.${url.hostname}`.endsWith(`.${updateHost.toLowerCase()}`);
  const version = /\/(\d+\.\d+\.\d+(?:-[a-z\d.]{1,20})?)\//i.exec(url.pathname)?.[1];
  return [`host=${isOwn ? url.hostname : 'other'}`, version && `url_v=${version}`, url.protocol === 'http:' && 'http=1']
    .filter(Boolean)
    .join(' ');
}
