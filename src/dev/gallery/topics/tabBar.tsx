import { useState } from 'react';
import { ScrollView, StyleSheet, Text, View } from 'react-native';
import { KinzoTabBar } from '#/app/navigation/KinzoTabBar';
import { Section } from '../Section';

const routes = ['Home', 'Search', 'Library', 'Calendar', 'Settings'].map((name) => ({ key: name, name }));

/** The tab bar over text, since it floats over every tab's content. */
export default function TabBarTopic() {
  const [index, setIndex] = useState(0);
  return (
    <Section title="Tab bar">
      <View style={styles.screen}>
        <ScrollView>
          {Array.from({ length: 40 }, (_, line) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the lines never change
            <Text key={line} style={styles.line}>
              The bar floats over the end of what a screen shows, and what it shows fades out under it.
            </Text>
          ))}
        </ScrollView>
        <KinzoTabBar
          state={{ index, routes }}
          navigation={{
            emit: () => ({}),
            navigate: (name) => setIndex(routes.findIndex((route) => route.name === name)),
          }}
          counts={{ Settings: 3 }}
        />
      </View>
    </Section>
  );
}

const styles = StyleSheet.create({
  screen: { height: 420, marginHorizontal: -16, overflow: 'hidden' },
  line: { padding: 8, color: '#a4a7ad', fontSize: 15 },
});
