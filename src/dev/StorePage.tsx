/*
 * Lists the keys of the device's key-value store with the length or value of each, and follows
 * changes to it.
 */
import { useSyncExternalStore } from 'react';
import { ScrollView, StyleSheet, Text } from 'react-native';
import { secureStore } from '#/platform/secureStore';
import { keyValueStore } from '#/platform/store';

Object.assign(globalThis, { keyValueStore, secureStore });

/**
 * Returns one string, because useSyncExternalStore compares snapshots by identity: a new array at
 * each call would render without end. Keys without text show their boolean instead.
 */
const listKeys = () =>
  keyValueStore
    .keys()
    .sort()
    .map((key) => `${key}: ${keyValueStore.getString(key)?.length ?? keyValueStore.getBoolean(key)}`)
    .join('\n');

/** What this device's store holds and how long each text is; `keyValueStore` stands in the browser's console. */
export default function StorePage() {
  const keys = useSyncExternalStore(keyValueStore.onChange, listKeys);
  return (
    <ScrollView>
      <Text role="heading" style={styles.text}>
        Store
      </Text>
      <Text style={styles.text}>{keys}</Text>
    </ScrollView>
  );
}

const styles = StyleSheet.create({ text: { color: '#ffffff', fontSize: 14, padding: 12 } });
