import { useSyncExternalStore } from 'react';
import { ScrollView, StyleSheet, Text } from 'react-native';
import { deviceInfo, installTimes } from '#/platform/device/deviceInfo';
import { nativeModules } from '#/platform/device/nativeModules';
import { onBackPress } from '#/platform/input/back';
import { shareFile } from '#/platform/input/share';
import { setInParty, setUpdateRequired } from '#/platform/reload';
import { secureStore } from '#/platform/storage/secureStore';
import { keyValueStore } from '#/platform/storage/store';

/** The app's device APIs, for the browser's console and for journeys. */
const device = {
  keyValueStore,
  secureStore,
  onBackPress,
  nativeModules,
  deviceInfo,
  installTimes,
  shareFile,
  setInParty,
  setUpdateRequired,
};
export type Device = typeof device;
Object.assign(globalThis, { device });

const listKeys = () =>
  keyValueStore
    .keys()
    .sort()
    .map((key) => `${key}: ${keyValueStore.getString(key)?.length ?? keyValueStore.getBoolean(key)}`)
    .join('\n');

/** Lists the stored keys, with the length of each text. */
export default function DevicePage() {
  const keys = useSyncExternalStore(keyValueStore.onChange, listKeys);
  return (
    <ScrollView>
      <Text role="heading" style={styles.text}>
        Device
      </Text>
      <Text style={styles.text}>{keys}</Text>
    </ScrollView>
  );
}

const styles = StyleSheet.create({ text: { color: '#ffffff', fontSize: 14, padding: 12 } });
