import { useState } from 'react';
import { Pressable, StyleSheet, Text, TextInput, View } from 'react-native';
import { httpRequest } from '#/platform/http';

/** Requests the URLs in the field (one per line) at the same time, and lists the responses as they arrive. */
export default function RequestsPage() {
  const [addresses, setAddresses] = useState('');
  const [results, setResults] = useState<string[]>([]);
  const sendAll = () => {
    setResults([]);
    for (const url of addresses.split('\n').filter(Boolean)) {
      httpRequest({ url, timeoutMs: 10_000 })
        .then(({ status, text }) => `${status} ${text()}`, String)
        .then((line) => setResults((earlier) => [...earlier, line]));
    }
  };
  return (
    <View style={styles.page}>
      <TextInput multiline aria-label="Addresses" style={styles.field} value={addresses} onChangeText={setAddresses} />
      <Pressable role="button" style={styles.button} onPress={sendAll}>
        <Text>Ask</Text>
      </Pressable>
      <View role="list">
        {results.map((result, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added
          <Text key={index} role="listitem">
            {result}
          </Text>
        ))}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, gap: 12, padding: 16, backgroundColor: '#fff' },
  field: { height: 120, borderWidth: 1, padding: 8 },
  button: { alignSelf: 'flex-start', borderWidth: 1, padding: 12 },
});
