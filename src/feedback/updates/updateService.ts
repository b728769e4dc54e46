/*
 * Checks the server for updates and coordinates the parts of the app that offer them. One check,
 * one download and one prompt can be active at a time, each tracked by a variable that is cleared
 * when it ends. Results go both to the subscribers and into `lastResult`, so a late subscriber can
 * still read the latest one. The dismissed version is the only thing kept in storage.
 */
import { API_BASE_URL } from '#/core/constants';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord, isRecord, numberOrNull, textOrNull } from '#/core/values/records';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { type HttpFunction, httpRequest } from '#/platform/http';
import { launchSetting } from '#/platform/launch';
import { openLink } from '#/platform/links';
import { createListeners } from '#/platform/subscription';
import type { InstallPackage } from './packageInstall';
import type { UpdateCheckResult, UpdateInfo } from './updatePolicy';

export type { UpdateCheckResult, UpdateInfo };

const DISMISSED_KEY = 'kinzo.update.dismissedVersion';
const CHECK_TIMEOUT_MS = 10_000;

interface UpdateServices {
  http: HttpFunction;
  device: KeyValueStorage;
  installPackage: InstallPackage;
  /** Where users can download a new version manually. */
  downloadPage: string | undefined;
}

export function createUpdateService({ http, device, installPackage, downloadPage }: UpdateServices) {
  const results = createListeners<[UpdateCheckResult]>('updates');
  // Only http and https addresses count. Anything else is treated as if no page were configured,
  // so `hasDownloadPage` is false and `openDownloadPage` does nothing.
  const page = /^https?:\/\//i.test(downloadPage ?? '') ? downloadPage : undefined;
  let lastResult: UpdateCheckResult | null = null;
  let check: Promise<UpdateCheckResult> | undefined;
  let download: Promise<void> | undefined;
  let promptOwner: string | undefined;

  const getCurrentVersion = () => deviceInfo.appVersion || '0.0.1';
  // Without an owner, the asking owner is compared with itself, so the prompt is free. An owner
  // that already holds it may open it again.
  const isUpdatePromptBusy = (owner: string) => download !== undefined || (promptOwner ?? owner) !== owner;

  /** Sent without the account's headers, since the response is the same for everyone. */
  async function checkForUpdate(): Promise<UpdateInfo> {
    const currentVersion = getCurrentVersion();
    const url = `${API_BASE_URL}/updates/check?platform=android&version=${currentVersion}`;
    const response = await http({ url, timeoutMs: CHECK_TIMEOUT_MS });
    if (response.status < 200 || response.status > 299) throw new Error(`Update check failed: ${response.status}`);
    // The useful fields are under `data`. Missing texts become empty or null, and only a real
    // `true` counts as a flag: a reply with the text "true" in `hasUpdate` offers no update.
    const reply = asRecord(JSON.parse(response.text())).data;
    if (!isRecord(reply)) throw new Error('Update check failed: no data');
    return {
      currentVersion,
      latestVersion: textOrNull(reply.latestVersion) ?? '',
      isUpdateAvailable: reply.hasUpdate === true,
      forceUpdate: reply.forceUpdate === true,
      releaseNotes: textOrNull(reply.notes) ?? '',
      downloadUrl: textOrNull(reply.downloadUrl),
      sha256: textOrNull(reply.sha256),
      size: numberOrNull(reply.size),
    };
  }

  async function runCheck(): Promise<UpdateCheckResult> {
    // A timeout, a bad status and unreadable JSON all end up as a "failed" result with its time,
    // which lets `shouldRecheckForUpdate` use the shorter wait.
    const info = await checkForUpdate().catch(() => null);
    const result: UpdateCheckResult = info ? { kind: 'ok', info, at: Date.now() } : { kind: 'failed', at: Date.now() };
    lastResult = result;
    results.emit(result);
    // Cleared only after the result is stored and emitted, so a listener that asks for a check
    // while it is being notified gets this one instead of starting another.
    check = undefined;
    return result;
  }

  return {
    getCurrentVersion,
    /** Parallel calls share one check. Never rejects. */
    checkShared(): Promise<UpdateCheckResult> {
      // `runCheck` waits for the request before it clears `check`, so the assignment here comes
      // first and can't bring back a finished check.
      check ??= runCheck();
      return check;
    },
    getLastResult: () => lastResult,
    subscribeResults: results.add,

    /** Allows one prompt at a time, and none during a download. */
    tryOpenUpdatePrompt(owner: string): boolean {
      if (isUpdatePromptBusy(owner)) return false;
      promptOwner = owner;
      return true;
    },
    closeUpdatePrompt(owner: string): void {
      // Only the owner can release the prompt. A late close from another screen has no effect.
      if (promptOwner === owner) promptOwner = undefined;
    },

    getDismissedVersion: () => device.getItem(DISMISSED_KEY),
    rememberDismissed(version: string): void {
      if (version) device.setItem(DISMISSED_KEY, version);
    },

    /** Resolves once the system's installer has started. Parallel calls share one download. */
    downloadAndInstall(...request: Parameters<InstallPackage>): Promise<void> {
      // While a download runs, the arguments of further calls are ignored, including their
      // progress callback; those callers only share the outcome. Clearing the variable on success
      // and on failure allows a later try.
      download ??= installPackage(...request).finally(() => {
        download = undefined;
      });
      return download;
    },

    hasDownloadPage: page !== undefined,
    openDownloadPage(): void {
      // Errors are ignored, since the browser itself reports a blocked window.
      if (page) openLink(page).catch(() => {});
    },
  };
}

export const updateService = createUpdateService({
  http: httpRequest,
  device: storage,
  // Imported on demand, so the download code is loaded with the first installation and not with
  // this service. A failed import rejects like a failed download.
  installPackage: async (...request) => (await import('./packageInstall')).installPackage(...request),
  downloadPage: launchSetting('DOWNLOAD_PAGE_URL'),
});
