import { useState } from 'react';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { useAddons } from '../AddonProvider';
import type { InstalledAddon } from '../addonTypes';
import { addonInstallFailure } from '../links/addonInstallFailure';
import { type AddonInstallOutcome, addonFailureWord, summarizeAddonUpdate } from '../links/addonSummaries';
import { AccountChangedError } from '../list/addonStoreTypes';

export interface UpdateProgress {
  /** Position of the add-on that is being updated, starting at 1. */
  current: number;
  total: number;
}

/** Updates one add-on or all of them, and shows the result. */
export function useAddonUpdates() {
  const { showDialog } = useDialog();
  const { addons, updateAddon } = useAddons();
  const [updatingId, setUpdatingId] = useState<string>();
  const [isUpdatingAll, setUpdatingAll] = useState(false);
  const [progress, setProgress] = useState<UpdateProgress>();

  /** Returns null if the account has changed. The next user must not see the result. */
  async function outcomeOf({ id, manifest, manifestUrl }: InstalledAddon) {
    try {
      const outcome = await updateAddon(manifestUrl);
      return outcome ? [outcome] : [];
    } catch (error) {
      if (error instanceof AccountChangedError) return null;
      const reason = addonFailureWord(addonInstallFailure(error));
      return [{ name: manifest.name || id, status: 'failed', reason } satisfies AddonInstallOutcome];
    }
  }

  async function update(addon: InstalledAddon): Promise<void> {
    setUpdatingId(addon.id);
    const outcomes = await outcomeOf(addon);
    if (outcomes?.length) showDialog({ title: t('Update'), message: summarizeAddonUpdate(outcomes) });
    setUpdatingId(undefined);
  }

  async function updateAll(): Promise<void> {
    if (isUpdatingAll || addons.length === 0) return;
    setUpdatingAll(true);
    const outcomes: AddonInstallOutcome[] = [];
    for (const [index, addon] of addons.entries()) {
      setProgress({ current: index + 1, total: addons.length });
      const outcome = await outcomeOf(addon);
      if (!outcome) return;
      outcomes.push(...outcome);
    }
    setProgress(undefined);
    setUpdatingAll(false);
    showDialog({ title: t('Update all'), message: summarizeAddonUpdate(outcomes) });
  }

  return { updatingId, isUpdatingAll, progress, update, updateAll };
}
