import { t } from '#/i18n/messages';
import { openLink } from '#/platform/links';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { Settings2, TriangleAlert } from '#/ui/icons/icons';
import type { InstalledAddon } from '../addonTypes';
import { needsSetup } from '../protocol/addonProtocolHelpers';
import { addonUrl, getAddonBaseUrl } from '../protocol/addonUrl';

/** Opens the settings page on an add-on's own host. */
export function useAddonSettingsPage() {
  const { showDialog } = useDialog();

  async function open({ manifestUrl }: InstalledAddon): Promise<void> {
    try {
      await openLink(addonUrl(getAddonBaseUrl(manifestUrl), 'configure'));
    } catch {
      showDialog({
        title: t('Could not open settings'),
        message: t('No browser could open this addon’s settings page.'),
        icon: TriangleAlert,
      });
    }
  }

  /** Offers the settings page after installing an add-on that needs it. */
  function offerSetup(addon: InstalledAddon): void {
    if (!needsSetup(addon.manifest)) return;
    showDialog({
      title: t('Installed'),
      message: t(
        '{name} has to be set up before it works. Its settings page creates a link for you. Add that link here to replace the current one.',
        { name: addon.manifest.name || addon.id },
      ),
      icon: Settings2,
      actions: [{ label: t('Not now') }, { label: t('Settings'), onPress: () => void open(addon) }],
      isQueued: true,
    });
  }

  return { open, offerSetup };
}
