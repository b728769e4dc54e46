import { StyleSheet, Text, View } from 'react-native';

export function App() {
  return (
    <View style={styles.page}>
      <Text role="heading" style={styles.name}>
        Kinzo
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, alignItems: 'center', justifyContent: 'center', backgroundColor: '#05080f' },
  name: { color: '#ffffff', fontFamily: 'Figtree', fontSize: 40, fontWeight: '900' },
});
