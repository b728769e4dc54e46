import { useEffect } from 'react';
import { flavorName, isEntryEnabled } from '#/core/servers/mediaServerEntries';
import { t } from '#/i18n/messages';
import { Row } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { statusLabel } from '../../rules/serverTexts';
import { useMediaServers } from '../../useMediaServers';
import { connectLabel } from '../link/MediaServerLinkFlow';
import { ROW_ICONS } from '../MediaServerLogo';
import type { MediaServerPage } from './mediaServerPage';

/** The profile's servers, and buttons for linking another one. */
export function MediaServerRows({ onOpen }: { onOpen: (page: MediaServerPage) => void }) {
  const { servers, refreshStatus } = useMediaServers();
  // Without a request, the status would stay "Checking".
  useEffect(() => void refreshStatus(), [refreshStatus]);
  return (
    <SettingsGroup title={t('Media servers')} description={t('Play your own media from your server.')}>
      {servers.map(({ entry, state }) => (
        <Row
          key={entry.id}
          bareIcon
          icon={ROW_ICONS[entry.type]}
          label={entry.name}
          sublabel={`${flavorName(entry.type)} · ${entry.userName}`}
          valueText={isEntryEnabled(entry) ? statusLabel(state) : t('Off')}
          onPress={() => onOpen({ kind: 'linked', entryId: entry.id })}
        />
      ))}
      {(['jellyfin', 'emby'] as const).map((flavor) => (
        <Row
          key={flavor}
          bareIcon
          icon={ROW_ICONS[flavor]}
          label={connectLabel(flavor)}
          onPress={() => onOpen({ kind: 'link', flavor })}
          last={flavor === 'emby'}
        />
      ))}
    </SettingsGroup>
  );
}
