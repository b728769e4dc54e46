import { useEffect } from 'react';
import { activeMediaServers, onActiveMediaServers } from '#/core/servers/activeMediaServers';
import { onConnectivityChange } from '#/platform/device/connectivity';
import { useHandoffPrompts } from './handoff/useHandoffPrompts';
import { watchedSync } from './marks/watchedSync';
import { mediaServerRegistry } from './registry/mediaServerRegistry';

const RETRY_MS = 30_000;

/** Sends watched marks that haven't reached their server yet. Without `entryId`, for all servers. */
function sendQueuedMarks(entryId?: string): void {
  const { profileId, entries } = activeMediaServers();
  for (const entry of entries) {
    if (entryId === undefined || entry.id === entryId) void watchedSync.flushWatchQueue(profileId, entry);
  }
}

/** Background work for a profile with linked servers. Renders nothing. */
export default function LinkedServersWork() {
  useHandoffPrompts();
  useEffect(() => {
    sendQueuedMarks();
    // Retries, since there may be no other request for hours. Sends nothing if no marks are queued.
    const retry = setInterval(() => sendQueuedMarks(), RETRY_MS);
    const ends = [
      () => clearInterval(retry),
      onActiveMediaServers(() => sendQueuedMarks()),
      mediaServerRegistry.subscribeServerOnline(sendQueuedMarks),
      onConnectivityChange(mediaServerRegistry.forgetAddresses),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return null;
}
