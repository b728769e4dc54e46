import { type ReactNode, startTransition, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { retryFailedArt } from '#/cards/artwork/artEnv';
import { t } from '#/i18n/messages';
import { useTrackers } from '#/library/trackers/TrackerProviders';
import { isTrackerListed, TRACKER_LIST } from '#/library/trackers/trackerRegistry';
import { useMediaServers } from '#/mediaservers/useMediaServers';
import { type PillOption, SegmentedPills } from '#/ui/controls/SegmentedPills';
import { FestiveScope } from '#/ui/winter/FestiveScope';
import { useSnowScroll, WinterSnow } from '#/ui/winter/WinterSnow';
import { Column, Pane, TabHeading } from '../screenParts';
import { useProfileKey } from '../useAllowedTitles';
import { KinzoPane } from './KinzoPane';
import { MediaServerPane } from './MediaServerPane';
import { TrackerSourcePane } from './TrackerSourcePane';
import { useKinzoLibraryRows } from './useKinzoLibraryRows';
import { hasLiveTrackerConnection } from './useTrackerRows';

interface LibrarySource extends PillOption {
  /** Whether the pane is expensive to render. Its first render then waits for the animation of `SegmentedPills`. */
  isHeavy: boolean;
  renderPane(active: boolean): ReactNode;
}

const OWN = 'kinzo';

/** The third tab: titles that the profile has saved or watched, in Kinzo and elsewhere. */
export function LibraryScreen() {
  return <Sources key={useProfileKey()} />;
}

function Sources() {
  const snow = useSnowScroll();
  const library = useKinzoLibraryRows();
  const trackers = useTrackers();
  const { activeServers } = useMediaServers();
  const [chosen, setChosen] = useState(OWN);
  const [opened, setOpened] = useState([OWN]);

  const ownPane = <KinzoPane library={library} snow={snow} />;
  const sources: LibrarySource[] = [
    { value: OWN, label: 'Kinzo', isHeavy: false, renderPane: () => ownPane },
    ...TRACKER_LIST.filter((tracker) => isTrackerListed(tracker, trackers[tracker.id].status)).map(({ id, name }) => ({
      value: id,
      label: name,
      isHeavy: !trackers[id].status || hasLiveTrackerConnection(trackers[id].status),
      renderPane: (active: boolean) => <TrackerSourcePane trackerId={id} active={active} library={library} />,
    })),
    ...activeServers.map((server) => ({
      value: `ms:${server.entry.id}`,
      label: server.entry.name,
      isHeavy: false,
      renderPane: (active: boolean) => <MediaServerPane server={server} active={active} />,
    })),
  ];
  const shown = sources.some(({ value }) => value === chosen) ? chosen : OWN;
  const choose = (value: string) => {
    retryFailedArt();
    startTransition(() => {
      setChosen(value);
      setOpened((last) => (last.includes(value) ? last : [...last, value]));
    });
  };

  return (
    <FestiveScope>
      <View style={styles.whole}>
        <WinterSnow fill scrollY={snow.scrollY} />
        <Column>
          <TabHeading title={t('Library')} />
          <View style={styles.pills}>
            <SegmentedPills
              dense
              scrollWhenCrowded
              aria-label={t('Library')}
              options={sources}
              value={shown}
              onChange={choose}
              commitOnPress={(value) =>
                opened.includes(value) || sources.some((source) => source.value === value && !source.isHeavy)
              }
            />
          </View>
        </Column>
        <View style={styles.whole}>
          {sources
            .filter(({ value }) => opened.includes(value))
            .map(({ value, renderPane }) => (
              <Pane key={value} active={value === shown}>
                {renderPane(value === shown)}
              </Pane>
            ))}
        </View>
      </View>
    </FestiveScope>
  );
}

const styles = StyleSheet.create({
  whole: { flex: 1, overflow: 'hidden' },
  pills: { paddingHorizontal: 16, paddingBottom: 6 },
});
