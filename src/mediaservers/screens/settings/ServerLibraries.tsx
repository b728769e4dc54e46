import { useEffect, useState } from 'react';
import { reportMediaServerFailure } from '#/core/reports/telemetry';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import { Film, Library, RefreshCw, Tv } from '#/ui/icons/icons';
import { Row, ToggleRow } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import type { MediaServerClient } from '../../client/mediaServerClient';
import { statusOf } from '../../client/mediaServerError';
import { type VideoLibrary, videoLibraries } from '../../rules/serverLibraries';
import { MS_TEXT, statusLabel } from '../../rules/serverTexts';
import { useMediaServers } from '../../useMediaServers';

const ICONS = { Movie: Film, Series: Tv, BoxSet: Library };

const librariesOf = async (client: MediaServerClient | null) => client && videoLibraries(await client.views());

/** Lets the user choose which of a server's libraries are shown. They are loaded once the server is online. */
export function ServerLibraries({ entry, isOnline }: { entry: MediaServerEntry; isOnline: boolean }) {
  const { getClient, updateEntry } = useMediaServers();
  const [libraries, setLibraries] = useState<VideoLibrary[]>([]);
  const [isRefreshing, setRefreshing] = useState(false);
  const [message, setMessage] = useState<string>();
  const { id: entryId, hiddenViews = [] } = entry;

  useEffect(() => {
    if (!isOnline) return;
    let isCurrent = true;
    getClient(entryId)
      .then(librariesOf)
      .then(
        (found) => isCurrent && setLibraries(found ?? []),
        // Failures are ignored, since `ServerCard` shows the server's status.
        () => {},
      );
    return () => {
      isCurrent = false;
    };
  }, [entryId, isOnline, getClient]);

  const refresh = () => {
    if (isRefreshing) return;
    setMessage(undefined);
    setRefreshing(true);
    getClient(entryId)
      .then(librariesOf)
      .then((found) => (found ? setLibraries(found) : setMessage(MS_TEXT.signInHere)))
      .catch((error) => {
        reportMediaServerFailure('browse', error, 'step=refresh');
        setMessage(statusLabel(statusOf(error)));
      })
      .finally(() => setRefreshing(false));
  };

  if (libraries.length === 0) return null;
  return (
    <SettingsGroup
      title={t('Libraries')}
      description={t('Shown in the {name} tab, and on Home as chosen in Settings under “Rows on Home”.', {
        name: entry.name,
      })}
    >
      {libraries.map(({ id, name, itemType }) => (
        <ToggleRow
          key={id}
          icon={ICONS[itemType]}
          label={name}
          value={!hiddenViews.includes(id)}
          onToggle={(isOn) =>
            updateEntry(entryId, {
              hiddenViews: isOn ? hiddenViews.filter((other) => other !== id) : [...hiddenViews, id],
            })
          }
        />
      ))}
      <Row
        last
        icon={RefreshCw}
        label={isRefreshing ? t('Refreshing…') : t('Refresh libraries')}
        sublabel={message}
        onPress={refresh}
      />
    </SettingsGroup>
  );
}
