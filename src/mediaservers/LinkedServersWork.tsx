import { useEffect } from 'react';
import { activeMediaServers, onActiveMediaServers } from '#/core/servers/activeMediaServers';
import { onConnectivityChange } from '#/platform/device/connectivity';
import { useHandoffPrompts } from './handoff/useHandoffPrompts';
import { watchedSync } from './marks/watchedSync';
import { mediaServerRegistry } from './registry/mediaServerRegistry';

const RETRY_MS = 30_000;

/** Of one server, or of all. */
function sendWaitingMarks(entryId?: string): void {
  const { profileId, entries } = activeMediaServers();
  for (const entry of entries) {
    if (entryId === undefined || entry.id === entryId) void watchedSync.flushWatchQueue(profileId, entry);
  }
}

/** What goes on beside the screens for a profile that has linked servers. It draws nothing. */
export default function LinkedServersWork() {
  useHandoffPrompts();
  useEffect(() => {
    sendWaitingMarks();
    // Nothing else may ask the server for hours. Without waiting marks this sends nothing.
    const retry = setInterval(() => sendWaitingMarks(), RETRY_MS);
    const ends = [
      () => clearInterval(retry),
      onActiveMediaServers(() => sendWaitingMarks()),
      mediaServerRegistry.subscribeServerOnline(sendWaitingMarks),
      onConnectivityChange(mediaServerRegistry.forgetAddresses),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return null;
}
