/*
 * Takes an update from its address to the system's installer: checks for the installer and its
 * permission, downloads to one fixed path, verifies the file and then hands it over. The order
 * matters, since `install` may only be reached with a file that passed `verify`, and a rejected
 * file is deleted first. Failures of the download, the checks and the installer are reported and
 * then thrown on, so the caller can still show them. Because each run uses the same path, two runs
 * must not overlap.
 */
import { type Clock, systemClock, wait } from '#/core/clock';
import { reportError } from '#/core/reports/telemetry';
import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import { t } from '#/i18n/messages';
import { type NativeModules, nativeModules } from '#/platform/device/nativeModules';
import { openHttp } from '#/platform/http';
import { launchSetting } from '#/platform/launch';
import { messageOf, UnverifiedPackageError, updateSourceContext } from './installFailures';
import {
  isTransientDownloadError,
  MAX_DOWNLOAD_RESUMES,
  resumeDelayMs,
  transferPackage,
  type UpdateDownloadProgress,
} from './packageTransfer';

export type InstallPackage = (
  address: string,
  onProgress?: (progress: UpdateDownloadProgress) => void,
  expectedSha256?: string | null,
) => Promise<void>;

interface InstallServices {
  native: Pick<NativeModules, 'ApkInstaller' | 'KinzoDocuments'>;
  open: typeof openHttp;
  clock: Clock;
  report(event: TelemetryEvent): void;
  updateHost: string | undefined;
}

/** Downloads a package, verifies it and starts the system's installer. */
export function createPackageInstall({ native, open, clock, report, updateHost }: InstallServices): InstallPackage {
  // Keys of the reports already sent. The set lives as long as this installer, so a user who
  // retries and hits the same failure causes one report, not several.
  const reported = new Set<string>();

  function reportUpdateFailure(errorType: string, message: string, context?: string): void {
    const key = [errorType, message, context].join('|');
    if (!reported.has(key)) report({ category: 'other', errorType, message, context });
    reported.add(key);
  }

  // Repeats the attempt after connection failures. The partial file stays on disk between
  // attempts, which is what lets the next one continue. With a maximum of 3 resumes, there are up
  // to four attempts, with waits of 1, 3 and 6 seconds between them.
  async function withResumes(attempt: () => Promise<void>): Promise<void> {
    for (let resumes = 0; ; resumes++) {
      try {
        return await attempt();
      } catch (error) {
        const message = messageOf(error, 'download error');
        // The text of the message decides, not the error's class: "Unexpected end of stream" is
        // tried again, while "Download failed: HTTP 404" ends the loop at once.
        if (resumes >= MAX_DOWNLOAD_RESUMES || !isTransientDownloadError(message)) {
          reportUpdateFailure('update_download_failed', message, resumes > 0 ? `resumes=${resumes}` : undefined);
          throw error;
        }
        await wait(clock, resumeDelayMs(resumes + 1));
      }
    }
  }

  /** Checks the package's digest and its signer. One of the two may be unknown, but neither may be wrong. */
  async function verify(path: string, address: string, expectedSha256: string | null | undefined): Promise<void> {
    // Stays undefined if no digest is expected or the native module can't compute one. That means
    // "not checked", which differs from a wrong digest and leaves the decision to the signer.
    const digest = expectedSha256 ? await native.ApkInstaller?.sha256?.(path) : undefined;
    if (digest !== undefined && digest.toLowerCase() !== expectedSha256?.toLowerCase()) {
      reportUpdateFailure('update_checksum_mismatch', 'sha256 mismatch');
      throw new Error(t('Checksum mismatch. The download may be corrupted, please try again.'));
    }
    const verdict = (await native.ApkInstaller?.signerVerdict?.(path)) ?? '';
    const source = updateSourceContext(address, updateHost);
    if (/^mismatch(?: |$)/.test(verdict)) {
      const detail = verdict.slice('mismatch'.length).trim();
      reportUpdateFailure('update_signer_mismatch', `installed and downloaded signers differ ${detail}`.trim(), source);
      throw new Error(t('This update was signed by someone else. Blocked for your safety.'));
    }
    const isUnreadable = verdict.startsWith('unreadable');
    if (isUnreadable) reportUpdateFailure('update_signer_unreadable', verdict);
    // A matching digest makes up for an unreadable signer, which is then only reported. Without a
    // digest, an unreadable or empty verdict leaves no evidence at all, so the package is refused.
    if (digest === undefined && (isUnreadable || !verdict)) {
      reportUpdateFailure('update_unverified', 'neither digest nor signer was checked', source);
      throw new UnverifiedPackageError(t('This update could not be verified, so it was not installed.'));
    }
  }

  return async (address, onProgress, expectedSha256) => {
    const { ApkInstaller: installer, KinzoDocuments: files } = native;
    if (!installer?.install || !files) throw new Error(t('In-app installer is not available in this build.'));
    // Only an explicit false stops here. If the native module lacks this method, the result is
    // undefined and the installation goes on.
    if ((await installer.canRequestPackageInstalls?.()) === false) {
      // Not translated, since `isPermissionFailure` recognises this text, and the dialog then shows its permission
      // step.
      throw new Error('Allow Kinzo to install unknown apps, then tap Update again.');
    }
    const path = `${files.folder}updates/Kinzo.apk`;
    await files.makeFolder(`${files.folder}updates/`);
    // `transferPackage` continues whatever file it finds at this path, so a leftover from an
    // earlier run has to go before the first attempt, or the new bytes would be appended to it.
    await files.delete(path);
    await withResumes(() => transferPackage({ open, files, clock }, address, path, onProgress));
    await verify(path, address, expectedSha256).catch(async (error) => {
      await files.delete(path);
      throw error;
    });
    await installer.install(path).catch((error) => {
      reportUpdateFailure('update_install_failed', messageOf(error, 'install error'));
      throw error;
    });
  };
}

export const installPackage = createPackageInstall({
  native: nativeModules,
  open: openHttp,
  clock: systemClock,
  report: reportError,
  updateHost: launchSetting('UPDATE_HOST'),
});
