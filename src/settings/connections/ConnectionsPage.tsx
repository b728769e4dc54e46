import { t } from '#/i18n/messages';
import { TrackerDetail } from '#/library/trackers/account/TrackerDetail';
import { RowTrackerLogo } from '#/library/trackers/TrackerLogo';
import { useTrackers } from '#/library/trackers/TrackerProviders';
import {
  isTrackerListed,
  TRACKER_LIST,
  TRACKERS,
  type TrackerId,
  trackerConnectionValue,
} from '#/library/trackers/trackerRegistry';
import { MediaServerLinkFlow } from '#/mediaservers/screens/link/MediaServerLinkFlow';
import { MediaServerDetail } from '#/mediaservers/screens/settings/MediaServerDetail';
import { MediaServerRows } from '#/mediaservers/screens/settings/MediaServerRows';
import { type MediaServerPage, useMediaServerPageTitle } from '#/mediaservers/screens/settings/mediaServerPage';
import type { Icon } from '#/ui/icons/drawnIcon';
import { LabelPill } from '#/ui/settingRows/LabelPill';
import { Row } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';

/** The page that replaces the list of connections. */
export type OpenConnection = { kind: 'tracker'; id: TrackerId } | MediaServerPage;

interface ConnectionsPageProps {
  open: OpenConnection | null;
  /** Null goes back to the list. */
  onOpen: (connection: OpenConnection | null) => void;
}

export function useConnectionTitle(open: OpenConnection | null): string | undefined {
  const serverTitle = useMediaServerPageTitle(open?.kind === 'tracker' ? null : open);
  return open?.kind === 'tracker' ? TRACKERS[open.id].name : serverTitle;
}

export function ConnectionsPage({ open, onOpen }: ConnectionsPageProps) {
  if (open?.kind === 'tracker') return <TrackerDetail info={TRACKERS[open.id]} onBack={() => onOpen(null)} />;
  if (open?.kind === 'link') {
    const { flavor, entry } = open;
    return (
      <MediaServerLinkFlow
        key={entry?.id ?? flavor}
        flavor={flavor}
        entry={entry}
        onLinked={(entryId) => onOpen({ kind: 'linked', entryId })}
      />
    );
  }
  if (open?.kind === 'linked') {
    return (
      <MediaServerDetail
        key={open.entryId}
        entryId={open.entryId}
        onBack={() => onOpen(null)}
        onSignInAgain={(entry) => onOpen({ kind: 'link', flavor: entry.type, entry })}
      />
    );
  }
  return (
    <>
      <TrackerRows onOpen={(id) => onOpen({ kind: 'tracker', id })} />
      <MediaServerRows onOpen={onOpen} />
    </>
  );
}

const TRACKER_ICONS: Record<TrackerId, Icon> = {
  simkl: () => <RowTrackerLogo logo={TRACKERS.simkl.logo} />,
  pindle: () => <RowTrackerLogo logo={TRACKERS.pindle.logo} />,
};

function TrackerRows({ onOpen }: { onOpen: (id: TrackerId) => void }) {
  const trackers = useTrackers();
  const listed = TRACKER_LIST.filter((info) => isTrackerListed(info, trackers[info.id].status));
  return (
    <SettingsGroup title={t('Tracker accounts')} description={t('Keep your watch history and watchlist in sync.')}>
      {listed.map(({ id, name, showNewBadge }, index) => (
        <Row
          key={id}
          icon={TRACKER_ICONS[id]}
          bareIcon
          label={name}
          badge={showNewBadge && <LabelPill text={t('NEW')} />}
          valueText={trackerConnectionValue(trackers[id].status, trackers[id].error)}
          onPress={() => onOpen(id)}
          last={index === listed.length - 1}
        />
      ))}
    </SettingsGroup>
  );
}
