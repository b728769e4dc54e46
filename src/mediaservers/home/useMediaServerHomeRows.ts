import { use, useEffect, useRef, useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import type { HomeRow } from '#/cards/rows/homeRow';
import { shownServers } from '#/core/servers/mediaServerEntries';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useLoaded } from '#/core/useLoaded';
import { t } from '#/i18n/messages';
import { onAppStateChange } from '#/platform/device/appState';
import { ScreenVisibilityContext, whenVisible } from '#/platform/views/navigation/screenVisibility';
import { mediaServerHomeRowIds, SERVER_CONTINUE_ROW_ID } from './serverRowIds';

const NO_ROWS: readonly HomeRow[] = [];
const loadRowsModule = () => import('./serverHomeRows');

/** The linked servers' rows on Home, reloaded when `refreshes` changes. Empty until they have loaded. */
export function useMediaServerHomeRows(refreshes: number): readonly HomeRow[] {
  const profileId = useProfiles((state) => state.activeProfile?.id ?? null);
  // A string, since syncing the settings creates new arrays with the same content.
  const wanted = useSettings(({ settings: { mediaServers = [], hiddenHomeRows } }) => {
    const entries = shownServers(mediaServers);
    return (
      entries.length > 0 && JSON.stringify([entries, hiddenHomeRows.filter((id) => id.startsWith('mediaserver:'))])
    );
  });
  const rowsModule = useLoaded(wanted && 'rows', loadRowsModule);
  const [loaded, setLoaded] = useState<{ profileId: string | null; rows: readonly HomeRow[] }>();

  const visibility = use(ScreenVisibilityContext);
  const reload = useRef(() => {});

  useEffect(() => {
    if (!wanted || !rowsModule) return;
    const [entries, hidden] = JSON.parse(wanted) as [MediaServerEntry[], string[]];
    const publish = (rows: HomeRow[]) => setLoaded({ profileId, rows });
    const following = rowsModule.subscribeServerHomeRows({ profileId, entries }, hidden, publish, () =>
      whenVisible(visibility),
    );
    reload.current = following.reload;
    return () => {
      reload.current = () => {};
      following.end();
    };
  }, [rowsModule, profileId, wanted, visibility]);
  useEffect(() => {
    if (refreshes > 0) reload.current();
  }, [refreshes]);
  // The page may have been open for days, while other devices played from the servers.
  useEffect(() => onAppStateChange((state) => state === 'active' && reload.current()), []);

  return wanted && loaded?.profileId === profileId ? loaded.rows : NO_ROWS;
}

/** Row names by id, for the settings of Home. */
export function useMediaServerHomeRowLabels(): Record<string, string> {
  const entries = shownServers(useSettings(({ settings }) => settings.mediaServers) ?? []);
  const libraries = entries.flatMap(({ id, name }) => {
    const { movies, shows } = mediaServerHomeRowIds(id);
    return [
      [movies, t('{name}: Movies', { name })],
      [shows, t('{name}: Shows', { name })],
    ];
  });
  return entries.length > 0
    ? { [SERVER_CONTINUE_ROW_ID]: t('Continue watching on your servers'), ...Object.fromEntries(libraries) }
    : {};
}
