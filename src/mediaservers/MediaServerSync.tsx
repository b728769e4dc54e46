import { useEffect } from 'react';
import { activeMediaServers } from '#/core/servers/activeMediaServers';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useLoaded } from '#/core/useLoaded';
import { type MarkedTitle, onTitleMarked } from '#/library/libraryEvents';

const loadWork = () => import('./LinkedServersWork');

function sendMark(title: MarkedTitle, watched: boolean): void {
  // Read before the import, since the mark belongs to the profile that is active now.
  const servers = activeMediaServers();
  if (servers.entries.length === 0) return;
  void import('./marks/watchedSync').then(({ watchedSync }) =>
    watchedSync.syncWatchedToServers(servers, title, watched),
  );
}

/** Sends watched marks to the linked servers. Profiles without servers load none of the code for them. */
export function MediaServerSync() {
  const hasServers = useSettings(({ settings }) => (settings.mediaServers?.length ?? 0) > 0);
  const work = useLoaded(hasServers && 'work', loadWork);
  useEffect(() => onTitleMarked(sendMark), []);
  return work ? <work.default /> : null;
}
