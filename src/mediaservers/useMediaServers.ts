import { useEffect, useMemo, useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { activeMediaServers } from '#/core/servers/activeMediaServers';
import { isEntryEnabled, serverDisplayNames } from '#/core/servers/mediaServerEntries';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { useSettings, useSettingsStore } from '#/core/settings/SettingsProvider';
import { storage } from '#/core/storage';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { learnServerAddresses } from './registry/mediaServerDiscovery';
import { mediaServerRegistry as registry, signInKey } from './registry/mediaServerRegistry';
import { createServerLinks } from './registry/serverLinks';
import { type MediaServerStatus, serverRowState } from './rules/serverStatus';

export interface LinkedServer {
  /** With a name that is unique among the profile's servers. */
  entry: MediaServerEntry;
  signedIn: boolean;
  /** Null while unknown. */
  state: MediaServerStatus | null;
}

const NO_ENTRIES: readonly MediaServerEntry[] = [];

/** The active profile's linked servers, with their state on this device. The functions are the same at every render. */
export function useMediaServers() {
  const settingsStore = useSettingsStore();
  const profileId = useProfiles((state) => state.activeProfile?.id ?? null);
  const entries = useSettings(({ settings }) => settings.mediaServers ?? NO_ENTRIES);
  const { signIns, statuses } = useStoreWhileVisible(registry.store, (state) => state);
  const [links] = useState(() =>
    createServerLinks({
      registry,
      storage,
      settings: settingsStore.getState,
      profileId: () => activeMediaServers().profileId,
      learnAddresses: learnServerAddresses,
    }),
  );

  useEffect(() => {
    for (const { id } of entries) {
      if (!signIns[signInKey(profileId, id)]) void registry.getMediaServerSecret(profileId, id);
    }
  }, [entries, profileId, signIns]);

  // Memoised, since screens reload when their `entry` changes, and a new status must not cause that.
  const named = useMemo(() => {
    const names = serverDisplayNames(entries);
    return entries.map((entry) => ({ ...entry, name: names.get(entry.id) ?? entry.name }));
  }, [entries]);
  const servers = named.map((entry): LinkedServer => {
    const signIn = signIns[signInKey(profileId, entry.id)];
    return { entry, signedIn: signIn === 'signedIn', state: serverRowState(signIn, statuses[entry.id]) };
  });
  return { servers, activeServers: servers.filter(({ entry }) => isEntryEnabled(entry)), profileId, ...links };
}
