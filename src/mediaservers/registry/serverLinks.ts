import { writeAlternates } from '#/core/servers/learnedAddresses';
import { sanitizeMediaServerEntries } from '#/core/servers/mediaServerEntries';
import type { MediaServerSecret } from '#/core/servers/mediaServerSecrets';
import { MAX_MEDIA_SERVERS, type MediaServerEntry } from '#/core/servers/mediaServerTypes';
import type { SettingsState } from '#/core/settings/settingsStore';
import type { KeyValueStorage } from '#/core/storage';
import { mediaServerHomeRowIds } from '../home/serverRowIds';
import type { MediaServerRegistry } from './mediaServerRegistry';

interface EntryPatch {
  enabled?: boolean;
  hiddenViews?: string[];
  /** The address for outside the home network. An empty string removes it. */
  awayAddress?: string;
}

interface ServerLinkServices {
  registry: MediaServerRegistry;
  storage: KeyValueStorage;
  settings(): Pick<SettingsState, 'settings' | 'updateSettings'>;
  /** The profile that `settings` belongs to. */
  profileId(): string | null;
  learnAddresses(entry: MediaServerEntry): Promise<{ away: string | null }>;
}

export class TooManyServersError extends Error {
  override name = 'TooManyServersError';
}

/**
 * Links, edits and unlinks the active profile's servers. The entries are read again after every `await`, since they may
 * have changed.
 */
export function createServerLinks({ registry, storage, settings, profileId, learnAddresses }: ServerLinkServices) {
  const entries = () => settings().settings.mediaServers ?? [];
  const find = (entryId: string) => entries().find(({ id }) => id === entryId);

  async function forget(owner: string | null, entryId: string): Promise<void> {
    writeAlternates(storage, entryId, []);
    await registry.deleteMediaServerSecret(owner, entryId);
  }

  return {
    async getClient(entryId: string) {
      const entry = find(entryId);
      return entry ? registry.clientFor(profileId(), entry) : null;
    },

    /** Without `entryId`, for all servers. */
    refreshStatus(entryId?: string) {
      const asked = entries().filter(({ id }) => entryId === undefined || id === entryId);
      return Promise.all(asked.map((entry) => registry.probeMediaServer(profileId(), entry)));
    },

    /**
     * Throws if the sign-in can't be stored, and `TooManyServersError` above the limit. A new server's library rows
     * start hidden.
     */
    async saveLink(given: MediaServerEntry, secret: MediaServerSecret): Promise<void> {
      const owner = profileId();
      const wasLinked = !!find(given.id);
      await registry.setMediaServerSecret(owner, given.id, secret);
      const learned = learnAddresses(given);
      // `learned` asks the server at its home address, which may be out of reach. So it is only awaited if the away
      // address is unknown.
      const away = given.awayAddress ? null : (await learned).away;
      if (profileId() !== owner) return wasLinked ? undefined : forget(owner, given.id);
      const isNew = !find(given.id);
      if (isNew && entries().length >= MAX_MEDIA_SERVERS) {
        await forget(owner, given.id);
        throw new TooManyServersError();
      }
      const entry = away ? { ...given, awayAddress: away } : given;
      const list = isNew ? [...entries(), entry] : entries().map((other) => (other.id === entry.id ? entry : other));
      const { movies, shows } = mediaServerHomeRowIds(entry.id);
      settings().updateSettings({
        mediaServers: sanitizeMediaServerEntries(list),
        ...(isNew && { hiddenHomeRows: [...settings().settings.hiddenHomeRows, movies, shows] }),
      });
      void registry.probeMediaServer(owner, entry);
    },

    async unlink(entryId: string): Promise<void> {
      const owner = profileId();
      const entry = find(entryId);
      if (!entry) return;
      // Ignores a failed sign-out, so that servers that are offline can be unlinked too.
      await (await registry.clientFor(owner, entry))?.logout().catch(() => {});
      await forget(owner, entryId);
      if (profileId() !== owner) return;
      const rowIds = Object.values(mediaServerHomeRowIds(entryId));
      const isOtherRow = (id: string) => !rowIds.includes(id);
      const { hiddenHomeRows, homeRowOrder } = settings().settings;
      settings().updateSettings({
        mediaServers: entries().filter(({ id }) => id !== entryId),
        hiddenHomeRows: hiddenHomeRows.filter(isOtherRow),
        homeRowOrder: homeRowOrder.filter(isOtherRow),
      });
    },

    updateEntry(entryId: string, patch: EntryPatch): void {
      const list = entries().map((entry) => (entry.id === entryId ? { ...entry, ...patch } : entry));
      settings().updateSettings({ mediaServers: sanitizeMediaServerEntries(list) });
    },
  };
}
