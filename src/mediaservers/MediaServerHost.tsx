import { useEffect } from 'react';
import { activeMediaServers } from '#/core/servers/activeMediaServers';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useLoaded } from '#/core/useLoaded';
import { type MarkedTitle, onTitleMarked } from '#/library/libraryEvents';

const loadWork = () => import('./LinkedServersWork');

function passOnMark(title: MarkedTitle, watched: boolean): void {
  // Read now: the mark belongs to the profile that made it.
  const servers = activeMediaServers();
  if (servers.entries.length === 0) return;
  void import('./marks/watchedSync').then(({ watchedSync }) =>
    watchedSync.syncWatchedToServers(servers, title, watched),
  );
}

/** Stands at the root. A profile without servers loads none of their code. */
export function MediaServerHost() {
  const hasServers = useSettings(({ settings }) => (settings.mediaServers?.length ?? 0) > 0);
  const work = useLoaded(hasServers && 'work', loadWork);
  useEffect(() => onTitleMarked(passOnMark), []);
  return work ? <work.default /> : null;
}
