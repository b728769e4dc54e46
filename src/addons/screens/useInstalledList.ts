import { useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { Trash2, TriangleAlert } from '#/ui/icons/icons';
import { useAddons } from '../AddonProvider';
import { addonService } from '../addonService';
import type { InstalledAddon } from '../addonTypes';
import { moveInList } from '../links/addonCapabilities';
import { allIdsOf, isSwitchedOff } from '../list/addonListOps';

const isDefaultMissing = (addons: readonly InstalledAddon[]) => addonService.getMissingDefaultSeeds(addons).length > 0;

export function useInstalledList() {
  const { showDialog } = useDialog();
  const { addons, removeAddon, reorderAddons, restoreDefaults } = useAddons();
  const hasMultipleProfiles = useProfiles(({ profiles }) => profiles.length > 1);
  const offIds = useSettings(({ settings }) => settings.disabledAddonIds) ?? [];
  const updateSettings = useSettings((state) => state.updateSettings);
  const [expandedId, setExpandedId] = useState<string>();

  return {
    hasMultipleProfiles,
    isOffForProfile: (addon: InstalledAddon) => isSwitchedOff(addon, addons, offIds),
    expandedId,
    isDefaultMissing: isDefaultMissing(addons),

    toggleExpanded: (id: string) => setExpandedId((current) => (current === id ? undefined : id)),

    toggleProfile(addon: InstalledAddon, isOn: boolean): void {
      const ids = allIdsOf(addon, addons);
      const others = offIds.filter((one) => !ids.includes(one));
      updateSettings({ disabledAddonIds: isOn ? others : [...others, addon.id] });
    },

    move(id: string, step: -1 | 1): void {
      const ids = addons.map((addon) => addon.id);
      const order = moveInList(ids, id, step);
      if (order) reorderAddons(order);
    },

    remove({ id, manifest }: InstalledAddon): void {
      const question = {
        title: t('Remove addon'),
        message: t(
          'Remove "{name}"? Its settings, including any account link in its address, are gone with it. You can add it again later.',
          { name: manifest.name || id },
        ),
        icon: Trash2,
      };
      showDialog(confirmation(question, t('Remove'), () => removeAddon(id)));
    },

    async restore(): Promise<void> {
      try {
        await restoreDefaults();
        // `restoreDefaults` skips add-ons that don't respond, so one may still be missing.
        if (isDefaultMissing(addonService.getInstalledAddons())) throw new Error();
      } catch (error) {
        const message = (error instanceof Error && error.message) || t('Could not restore default addons');
        showDialog({ title: t('Restore failed'), message, icon: TriangleAlert });
      }
    },
  };
}
