/*
 * Shows the trackers' connection rows, the detail page of the one pressed, and below them the
 * titles each tracker delivers. Trackers takes status, errors and items from the tracker
 * providers, the profile's name and the history from the other state holders, and keeps just the
 * open tracker as its own state. The locale module is imported first for its side effect, so it is
 * evaluated before the modules that follow.
 */
import '#/i18n/bootLocale';
import { useState } from 'react';
import { ScrollView, StyleSheet, Text, View } from 'react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { useProfiles } from '#/account/ProfileProvider';
import { StateHolders } from '#/app/providers';
import { useLibrary } from '#/library/LibraryProvider';
import { TrackerDetail } from '#/library/trackers/account/TrackerDetail';
import { RowTrackerLogo } from '#/library/trackers/TrackerLogo';
import { useTrackers } from '#/library/trackers/TrackerProviders';
import { projectTrackerRows, trackerItemKey } from '#/library/trackers/trackerItems';
import {
  isTrackerListed,
  TRACKER_LIST,
  TRACKERS,
  type TrackerId,
  trackerConnectionValue,
} from '#/library/trackers/trackerRegistry';
import { OverlayProvider } from '#/ui/overlay/OverlayProvider';
import { Row } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { useThemeColors } from '#/ui/theme/useThemedStyles';

/**
 * Row takes its icon as a component. Made once out here, each keeps its identity; made during
 * render, they would be new component types each time and be mounted afresh. The keys are tracker
 * ids, so a tracker that can be listed needs an entry.
 */
const logos = {
  simkl: () => <RowTrackerLogo logo={TRACKERS.simkl.logo} />,
  pindle: () => <RowTrackerLogo logo={TRACKERS.pindle.logo} />,
};

function Trackers() {
  const trackers = useTrackers();
  const { darkBackground } = useThemeColors();
  // Null shows the list of trackers, an id shows that tracker's detail page in its place. The
  // heading follows the same switch.
  const [openId, setOpenId] = useState<TrackerId | null>(null);
  const profile = useProfiles((state) => state.activeProfile?.name);
  // The selector returns the stored array and the filtering is done outside it, since a filter
  // inside would hand back a new array at each call. Counts history rows that name an external
  // source.
  const imported = useLibrary((state) => state.history).filter(({ externalSource }) => externalSource).length;
  // Serves the rows, the title lists and the check for the last row alike, so these agree on which
  // trackers there are and in what order.
  const listed = TRACKER_LIST.filter((info) => isTrackerListed(info, trackers[info.id].status));
  // The title lists and the count stand outside the switch, so they stay in view while a detail
  // page is open, and changes made there can be watched as they arrive.
  return (
    <ScrollView style={{ backgroundColor: darkBackground }} contentContainerStyle={styles.page}>
      <Text role="heading" style={styles.heading}>
        {openId ? TRACKERS[openId].name : (profile ?? 'Nobody')}
      </Text>
      {openId ? (
        <TrackerDetail info={TRACKERS[openId]} onBack={() => setOpenId(null)} />
      ) : (
        <SettingsGroup title="Trackers">
          {listed.map(({ id, name }, place) => (
            <Row
              key={id}
              icon={logos[id]}
              bareIcon
              label={name}
              valueText={trackerConnectionValue(trackers[id].status, trackers[id].error)}
              onPress={() => setOpenId(id)}
              last={place === listed.length - 1}
            />
          ))}
        </SettingsGroup>
      )}
      {listed.map(({ id, name, statusRows }) => (
        <View key={id} role="list" aria-label={`${name} titles`} style={styles.titles}>
          {projectTrackerRows(trackers[id].items, statusRows).flatMap((row) =>
            row.items.map((item) => (
              <Text key={trackerItemKey(item)} role="listitem" style={styles.text}>
                {`${row.title}: ${item.title}`}
              </Text>
            )),
          )}
        </View>
      ))}
      <Text style={styles.text}>{`${imported} watched elsewhere`}</Text>
    </ScrollView>
  );
}

/** The trackers' account pages, and what comes from there: /dev.html?page=trackers */
export default function TrackersPage() {
  // Trackers has to sit below both the state holders, whose hooks it calls, and the overlay
  // provider.
  return (
    <SafeAreaProvider>
      <StateHolders>
        <OverlayProvider>
          <Trackers />
        </OverlayProvider>
      </StateHolders>
    </SafeAreaProvider>
  );
}

const styles = StyleSheet.create({
  page: { width: '100%', maxWidth: 760, alignSelf: 'center', paddingVertical: 20 },
  heading: { marginHorizontal: 20, color: '#fff', fontSize: 26, fontWeight: '800' },
  titles: { gap: 4, marginTop: 16, marginHorizontal: 24 },
  text: { color: '#a4a7ad', fontSize: 12, marginHorizontal: 24 },
});
