import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { addonSyncId } from '#/addons/list/addonListSync';
import { useAuth } from '#/core/session/AuthProvider';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { TriangleAlert } from '#/ui/icons/icons';
import { useAddons } from '../AddonProvider';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { manifestTracking } from '../protocol/addonProtocolHelpers';
import { type ConsentInstallListener, createConsentStore } from './consentStore';
import type { TrackingConsentDialogProps } from './TrackingConsentDialog';
import { trackingConsent } from './trackingConsent';

export interface AddonConsent {
  canConsent: boolean;
  /** Undefined while unknown. */
  on: boolean | undefined;
  busy: boolean;
}

interface TrackingConsents {
  /** Returns undefined for add-ons that don't receive what is watched. */
  consentOf(addon: InstalledAddon): AddonConsent | undefined;
  change(addon: InstalledAddon, consent: boolean): void;
  /** Opens the consent dialog, which installs the add-on if the user agrees. */
  askForConsent(manifestUrl: string, manifest: AddonManifest): void;
  dialog: TrackingConsentDialogProps;
}

/** The active profile's consents, for the add-ons screen. `listener` gets the result of an install from the dialog. */
export function useTrackingConsents(listener: ConsentInstallListener): TrackingConsents {
  const { showDialog } = useDialog();
  const installAddon = useAddons((state) => state.installAddon);
  // Removing an add-on deletes its consent, so a change of this list loads the consents again.
  const receivers = useAddons(({ addons }) =>
    addons
      .filter(({ manifest }) => manifestTracking(manifest).needsConsent)
      .map(addonSyncId)
      .join(' '),
  );
  const canConsent = useAuth(({ user, isGuest }) => user !== null && !isGuest);
  const [{ store, load, change, askForConsent, cancel, install }] = useState(() =>
    createConsentStore({
      consents: trackingConsent,
      installAddon,
      showMessage: (title, message) => showDialog({ title, message, icon: TriangleAlert }),
    }),
  );
  const { known, saving, pending, isInstalling } = useStore(store);
  useEffect(() => (canConsent && receivers ? load() : undefined), [canConsent, receivers, load]);
  return {
    consentOf(addon) {
      if (!manifestTracking(addon.manifest).needsConsent) return undefined;
      const syncId = addonSyncId(addon);
      return { canConsent, on: known?.has(syncId), busy: saving === syncId };
    },
    change: (addon, consent) => void change(addon, consent),
    askForConsent,
    dialog: {
      addonName: pending ? pending.manifest.name || 'addon' : undefined,
      canConsent,
      busy: isInstalling,
      onCancel: cancel,
      onInstall: () => {
        if (canConsent) void install(listener);
      },
    },
  };
}
