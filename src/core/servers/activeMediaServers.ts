import { createListeners } from '#/platform/subscription';
import { shownServers } from './mediaServerEntries';
import { mediaServerSecrets } from './mediaServerSecrets';
import type { MediaServerEntry } from './mediaServerTypes';

export interface ActiveMediaServers {
  /** Null before a profile is known. */
  profileId: string | null;
  /** Servers that the user hasn't hidden, with unique names. */
  entries: readonly MediaServerEntry[];
}

let active: ActiveMediaServers = { profileId: null, entries: [] };
const changed = createListeners<[now: ActiveMediaServers, before: ActiveMediaServers]>('MediaServers');

export const activeMediaServers = (): ActiveMediaServers => active;

/** Whether the server has rejected this device's sign-in. */
export const isServerSignedOut = (entryId: string): boolean =>
  mediaServerSecrets.wasRejected(active.profileId, entryId);

/** Emits after every update, even if the profile is the same. */
export const onActiveMediaServers = changed.add;

export function setActiveMediaServers(profileId: string | null, entries: readonly MediaServerEntry[]): void {
  const before = active;
  active = { profileId, entries: shownServers(entries) };
  changed.emit(active, before);
}
