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
  /** Undefined while nobody knows. */
  on: boolean | undefined;
  busy: boolean;
}

interface TrackingConsents {
  /** For the add-on's row; nothing when it doesn't want to know what is watched. */
  consentOf(addon: InstalledAddon): AddonConsent | undefined;
  change(addon: InstalledAddon, consent: boolean): void;
  /** Opens the dialog for an add-on that was fetched and is to be installed with the user's consent. */
  ask(manifestUrl: string, manifest: AddonManifest): void;
  dialog: TrackingConsentDialogProps;
}

/** The consents of the active profile, for the screen of the add-ons. It is told what became of the one in the dialog. */
export function useTrackingConsents(listener: ConsentInstallListener): TrackingConsents {
  const { showDialog } = useDialog();
  const installAddon = useAddons((state) => state.installAddon);
  const wantsConsent = useAddons(({ addons }) =>
    addons.some(({ manifest }) => manifestTracking(manifest).needsConsent),
  );
  const canConsent = useAuth(({ user, isGuest }) => user !== null && !isGuest);
  const [{ store, load, change, ask, cancel, install }] = useState(() =>
    createConsentStore({
      consents: trackingConsent,
      installAddon,
      tell: (title, message) => showDialog({ title, message, icon: TriangleAlert }),
    }),
  );
  const { known, saving, pending, isInstalling } = useStore(store);
  useEffect(() => (canConsent && wantsConsent ? load() : undefined), [canConsent, wantsConsent, load]);
  return {
    consentOf(addon) {
      if (!manifestTracking(addon.manifest).needsConsent) return undefined;
      const syncId = addonSyncId(addon);
      return { canConsent, on: known?.has(syncId), busy: saving === syncId };
    },
    change: (addon, consent) => void change(addon, consent),
    ask,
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
