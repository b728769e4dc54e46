import { NavigationContainer } from '@react-navigation/native';
import { useState } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { GestureHandlerRootView } from 'react-native-gesture-handler';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import type { CatalogItem } from '#/addons/addonTypes';
import { StateHolders } from '#/app/providers';
import { HomeScreen } from '#/browse/home/HomeScreen';
import { CINEMETA_BASE_URL } from '#/core/constants';
import { useAuth } from '#/core/session/AuthProvider';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useLibraryStore } from '#/library/LibraryProvider';
import { httpRequest } from '#/platform/http';
import { createScreenStack } from '#/platform/views/screens';
import type { RootRoutes } from '#/ui/navigation/routes';
import { OverlayProvider } from '#/ui/overlay/OverlayProvider';

const Stack = createScreenStack<Pick<RootRoutes, 'MainTabs'>>();

const HOUR = 3600;

async function titlesOf(catalog: string): Promise<CatalogItem[]> {
  const answer = await httpRequest({ url: `${CINEMETA_BASE_URL}/catalog/${catalog}.json` });
  return JSON.parse(answer.text()).metas;
}

/** Watches a part of some films and series, so that there is something to go on with. */
function WatchButtons() {
  const library = useLibraryStore();
  const { continueWithoutAccount } = useAuth();
  const updateSettings = useSettings((state) => state.updateSettings);
  const [seconds, setSeconds] = useState(600);

  const watch = (item: CatalogItem, place: number, currentTime: number, minutesAgo: number) => {
    const isSeries = item.type === 'series';
    library.getState().updateProgress(
      {
        imdbId: item.id,
        type: isSeries ? 'series' : 'movie',
        title: item.name,
        poster: item.poster,
        duration: isSeries ? 0.75 * HOUR : 1.75 * HOUR,
        currentTime,
        progress: (100 * currentTime) / (isSeries ? 0.75 * HOUR : 1.75 * HOUR),
        watchedAt: new Date(Date.now() - minutesAgo * 60_000).toISOString(),
        ...(isSeries && { season: 1, episode: place + 1, episodeTitle: `Episode ${place + 1}` }),
      },
      false,
      'exit',
    );
  };
  const watchSome = async () => {
    const [films, series] = await Promise.all([titlesOf('movie/top'), titlesOf('series/top')]);
    for (const place of [0, 1, 2]) {
      watch(series[place + 1]!, place, 600 + 300 * place, 10 + 40 * place);
      watch(films[place + 2]!, place, 1200 * (place + 1), 30 + 40 * place);
    }
  };
  const watchOn = async () => {
    const [, first] = await titlesOf('series/top');
    setSeconds(seconds + 60);
    watch(first!, 0, seconds + 60, 0);
  };
  return (
    <View style={styles.buttons}>
      {[
        { label: 'Continue without account', run: continueWithoutAccount },
        { label: 'Watch some', run: watchSome },
        { label: 'Watch on', run: watchOn },
        { label: 'Series first', run: () => updateSettings({ homeRowOrder: ['popularSeries', 'continue'] }) },
      ].map(({ label, run }) => (
        <Pressable key={label} role="button" onPress={run} style={styles.button}>
          <Text style={styles.text}>{label}</Text>
        </Pressable>
      ))}
    </View>
  );
}

/** Home by itself, with buttons that do what the player does: /dev.html?page=home */
export default function HomePage() {
  return (
    <SafeAreaProvider>
      <GestureHandlerRootView>
        <StateHolders>
          <OverlayProvider>
            <NavigationContainer documentTitle={{ enabled: false }}>
              <Stack.Navigator screenOptions={{ backgroundColor: '#05080f' }}>
                <Stack.Screen name="MainTabs" component={HomeScreen} />
              </Stack.Navigator>
            </NavigationContainer>
          </OverlayProvider>
          <WatchButtons />
        </StateHolders>
      </GestureHandlerRootView>
    </SafeAreaProvider>
  );
}

const styles = StyleSheet.create({
  buttons: { position: 'absolute', top: 0, left: 0, opacity: 0.5 },
  button: { padding: 4, backgroundColor: '#1c2433' },
  text: { color: '#ffffff', fontSize: 11 },
});
