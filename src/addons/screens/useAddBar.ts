import { useState } from 'react';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { TriangleAlert } from '#/ui/icons/icons';
import { useAddons } from '../AddonProvider';
import { useTrackingConsents } from '../consent/useTrackingConsents';
import { normalizeAddonInput, parseAddonList } from '../links/addonLinks';
import { summarizeAddonAdd } from '../links/addonSummaries';
import { AccountChangedError } from '../list/addonStoreTypes';
import { InvalidManifestError } from '../list/manifestParsing';
import { describeAddonFailure } from '../protocol/addonHttp';
import { manifestTracking } from '../protocol/addonProtocolHelpers';
import { installAddonBatch, reportInstallFailure } from './installAddonBatch';
import { useAddonSettingsPage } from './useAddonSettingsPage';

/** State of the field for new add-ons, which takes one or more links. */
export function useAddBar() {
  const { showDialog } = useDialog();
  const { fetchManifest, installAddon, installAddonWithOutcome } = useAddons();
  const { offerSetup } = useAddonSettingsPage();
  const [text, setText] = useState('');
  const [running, setRunning] = useState(0);

  const showFailure = (error: unknown, link: string) =>
    showDialog({ title: t('Install failed'), message: reportInstallFailure(error, link), icon: TriangleAlert });
  const consents = useTrackingConsents({
    onInstalled(addon) {
      setText('');
      offerSetup(addon);
    },
    onInstallFailed: showFailure,
  });

  /** Clears the field, unless its text was changed during the request. */
  const clear = (added: string) => setText((current) => (current === added ? '' : current));

  async function addOne(link: string, isAddress: boolean): Promise<void> {
    try {
      const manifest = await fetchManifest(link);
      if (manifestTracking(manifest).needsConsent) return consents.askForConsent(link, manifest);
      const addon = await installAddon(link, manifest);
      clear(text);
      offerSetup(addon);
    } catch (error) {
      if (error instanceof AccountChangedError) return;
      // A single word may be the name of a computer in the local network. If there is none, the input wasn't a link.
      const isNoLink = !isAddress && describeAddonFailure(error) === 'network';
      showFailure(isNoLink ? new InvalidManifestError() : error, link);
    }
  }

  async function add(): Promise<void> {
    const list = parseAddonList(text);
    const [only = normalizeAddonInput(text)] = list.urls;
    if (!only) return;
    setRunning((count) => count + 1);
    if (list.urls.length + list.invalid.length > 1) {
      const outcomes = await installAddonBatch(list, installAddonWithOutcome);
      if (outcomes.every(({ status }) => status !== 'failed')) clear(text);
      if (outcomes.length > 0) showDialog({ title: t('Addons'), message: summarizeAddonAdd(outcomes) });
    } else await addOne(only, list.urls.length > 0);
    setRunning((count) => count - 1);
  }

  return { text, setText, isAdding: running > 0, add, consents };
}
