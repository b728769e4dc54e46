import { createStore } from 'zustand/vanilla';
import { addonSyncId } from '#/addons/list/addonListSync';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import type { TrackingConsentService } from './trackingConsent';

interface ConsentState {
  /** The add-ons that may receive what the user watches, by `addonSyncId`. Null while unknown. */
  known: ReadonlySet<string> | null;
  /** The add-on for which the user's choice is being saved. */
  saving: string | null;
  /** The add-on that the consent dialog is open for. */
  pending: { manifestUrl: string; manifest: AddonManifest } | null;
  isInstalling: boolean;
}

interface ConsentStoreServices {
  consents: TrackingConsentService;
  installAddon(manifestUrl: string, manifest: AddonManifest): Promise<InstalledAddon>;
  showMessage(title: string, message: string): void;
}

export interface ConsentInstallListener {
  onInstalled(addon: InstalledAddon): void;
  onInstallFailed(error: unknown, manifestUrl: string): void;
}

/** Manages which add-ons may receive what is watched. The user is asked before the install, and can change it later. */
export function createConsentStore(services: ConsentStoreServices) {
  const { consents, showMessage } = services;
  const store = createStore<ConsentState>(() => ({ known: null, saving: null, pending: null, isInstalling: false }));
  let changes = 0;

  async function save(syncId: string, consent: boolean): Promise<void> {
    await consents.setTrackingConsent(syncId, consent);
    changes += 1;
    const consented = new Set(store.getState().known);
    if (consent) consented.add(syncId);
    else consented.delete(syncId);
    store.setState({ known: consented });
  }

  return {
    store,

    load(): Unsubscribe {
      let isWanted = true;
      const fetchConsents = async (): Promise<void> => {
        const before = changes;
        const consented = await consents.fetchTrackingConsents().catch(() => null);
        if (!isWanted) return;
        // Repeats the request if a consent was changed meanwhile, since the response may be older.
        if (before !== changes) return fetchConsents();
        store.setState({ known: consented });
      };
      void fetchConsents();
      return () => {
        isWanted = false;
      };
    },

    async change(addon: InstalledAddon, consent: boolean): Promise<void> {
      const saving = addonSyncId(addon);
      store.setState({ saving });
      try {
        await save(saving, consent);
      } catch {
        showMessage(t('Could not save'), t('The setting did not change. Try again.'));
      }
      store.setState({ saving: null });
    },

    askForConsent: (manifestUrl: string, manifest: AddonManifest) =>
      store.setState({ pending: { manifestUrl, manifest } }),
    cancel: () => store.setState({ pending: null }),

    async install({ onInstalled, onInstallFailed }: ConsentInstallListener): Promise<void> {
      const { pending, isInstalling } = store.getState();
      if (!pending || isInstalling) return;
      store.setState({ isInstalling: true });
      try {
        const addon = await services.installAddon(pending.manifestUrl, pending.manifest);
        onInstalled(addon);
        store.setState({ pending: null });
        // If this fails, the add-on stays installed, but doesn't receive what the user watches.
        await save(addonSyncId(addon), true).catch(() =>
          showMessage(
            t('Installed'),
            t('Sending what you watch could not be turned on. Turn it on in the addon settings.'),
          ),
        );
      } catch (error) {
        onInstallFailed(error, pending.manifestUrl);
      }
      store.setState({ isInstalling: false });
    },
  };
}
