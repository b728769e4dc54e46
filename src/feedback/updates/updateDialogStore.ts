/*
 * Holds the state of the update dialog and moves it through downloading, installing, a missing
 * permission or an error. `start` runs the installation, and its progress and outcome reach the
 * store only while that run is the current one. `reset` ends the run for the dialog without
 * cancelling the work behind it. After a detour to the permission settings, `returned` starts
 * again by itself.
 */
import { createStore } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import { createLatestRun } from '#/core/latestRun';
import { t } from '#/i18n/messages';
import { installResultText, isPermissionFailure, messageOf, UnverifiedPackageError } from './installFailures';
import type { InstallPackage } from './packageInstall';
import type { UpdateDownloadProgress } from './packageTransfer';
import type { UpdateInfo } from './updatePolicy';

const START_AFTER_RETURN_MS = 600;

export type UpdateStep =
  | { phase: 'idle' | 'installing' | 'needs-permission' }
  | { phase: 'downloading'; progress: UpdateDownloadProgress | null }
  /** `byHand`: the user can only install the update from the download page. */
  | { phase: 'error'; text: string; byHand?: boolean };

export function createUpdateDialogStore(install: InstallPackage, clock: Clock) {
  const store = createStore<UpdateStep>(() => ({ phase: 'idle' }));
  // Replaces the whole state instead of merging, so that no `progress` or `text` of the previous
  // step is left in the next one.
  const show = (step: UpdateStep) => store.setState(step, true);
  const runs = createLatestRun();
  const isIn = (phase: UpdateStep['phase']) => store.getState().phase === phase;

  async function start({ downloadUrl, sha256 }: UpdateInfo): Promise<void> {
    if (!downloadUrl || isIn('downloading') || isIn('installing')) return;
    const isCurrent = runs.begin();
    // Progress arrives with each chunk, but the store changes only when the rounded percentage
    // does. Starting at -1 lets a first value of 0 through.
    let lastPercent = -1;
    const onProgress = (progress: UpdateDownloadProgress) => {
      if (isCurrent() && progress.percent !== lastPercent) show({ phase: 'downloading', progress });
      lastPercent = progress.percent;
    };
    show({ phase: 'downloading', progress: null });
    try {
      await install(downloadUrl, onProgress, sha256);
      if (isCurrent()) show({ phase: 'installing' });
    } catch (error) {
      if (!isCurrent()) return;
      const text = messageOf(error, t('Could not install the update.'));
      show(
        isPermissionFailure(text)
          ? { phase: 'needs-permission' }
          : { phase: 'error', text, byHand: error instanceof UnverifiedPackageError },
      );
    }
  }

  /** A running download continues without the dialog. */
  function reset(): void {
    runs.end();
    show({ phase: 'idle' });
  }

  return {
    store,
    start,
    reset,
    /** Called when the user returns to the app, perhaps with the permission granted. */
    returned(info: UpdateInfo): void {
      if (!isIn('needs-permission')) return;
      // The phase is checked again after the delay, since the dialog may have been closed or
      // restarted in the meantime.
      clock.after(START_AFTER_RETURN_MS, () => void (isIn('needs-permission') && start(info)));
    },
    /** Code 0 means that the user cancelled. */
    installFailed(code: number | undefined): void {
      // Ends the run first, so that a `start` still waiting for its result can't replace the error
      // with "installing". An undefined code is not a cancellation and shows the general text with
      // error 0.
      reset();
      if (code !== 0) show({ phase: 'error', text: installResultText(code ?? 0) });
    },
  };
}
