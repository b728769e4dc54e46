/*
 * Runs the app's screen stack with two small screens in place of the real ones, to try pushing,
 * replacing, going back and rewriting the stack. ListScreen opens a title, and TitleScreen can
 * open further ones on top of itself. Both write the end of their transitions to one shared log,
 * which the Events button of a title screen empties into its status line.
 */
import { CommonActions, NavigationContainer } from '@react-navigation/native';
import { useEffect, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, TextInput, View } from 'react-native';
import { GestureHandlerRootView } from 'react-native-gesture-handler';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { useKidContentGuard } from '#/addons/titles/useKidContentGuard';
import { StoreProviders } from '#/app/providers';
import { createScreenStack } from '#/platform/views/navigation/screenStack';
import { type RootNavigation, type RootRoutes, useRootNavigation } from '#/ui/navigation/routes';
import { OverlayProvider } from '#/ui/overlay/OverlayProvider';

/**
 * The two route names are picked from the app's own routes, so the navigation hook and its
 * parameter types apply to these screens as well.
 */
const Stack = createScreenStack<Pick<RootRoutes, 'Friends' | 'Metadata'>>();
/**
 * Lives outside the components, so entries of screens that have since been removed are still there
 * to read.
 */
const log: string[] = [];
/** The first one is a sample film that isn't for kids. */
const titles = ['tt9910025', ...Array.from({ length: 40 }, (_, index) => `Title ${index}`)];

function Action({ label, run }: { label: string; run: () => void }) {
  return (
    <Pressable role="button" onPress={run} style={styles.action}>
      <Text style={styles.text}>{label}</Text>
    </Pressable>
  );
}

/** Logs the stack's transition events for this screen. */
function useTransitionLog(navigation: RootNavigation, name: string): void {
  // The arrow returns what addListener returns, the function that unsubscribes, and React calls it
  // as the cleanup. With braces and no return, listeners would pile up.
  useEffect(
    () =>
      navigation.addListener('transitionEnd', ({ data }) => log.push(`${name} ${data.closing ? 'covered' : 'shown'}`)),
    [navigation, name],
  );
}

function ListScreen() {
  const navigation = useRootNavigation();
  useTransitionLog(navigation, 'list');
  return (
    <ScrollView role="list" aria-label="Titles">
      {titles.map((id) => (
        <Action key={id} label={id} run={() => navigation.push('Metadata', { id, type: 'movie' })} />
      ))}
    </ScrollView>
  );
}

function TitleScreen({ route }: { route: { params: { id: string } } }) {
  const navigation = useRootNavigation();
  const { id } = route.params;
  // Filled by the Events button. Its splice(0) takes all entries out of the log, so the next
  // press, on whichever screen, shows just what has happened since.
  const [events, setEvents] = useState('');
  useTransitionLog(navigation, id);
  useKidContentGuard(id, 'movie');
  const dropMiddle = () => {
    const state = navigation.getState();
    // Keeps the bottom and the top route: list, A, B, C becomes list, C. A title screen sits above
    // the list, so there are at least two routes and these are different ones.
    const routes = [state.routes[0]!, state.routes.at(-1)!];
    // The route objects are passed on with their keys, by which the navigator recognises the
    // screens, so the top one keeps its state, such as the typed note. The index must point to the
    // last of the two routes.
    navigation.dispatch(CommonActions.reset({ ...state, routes, index: 1 }));
  };
  return (
    <View>
      <Text role="heading" style={styles.text}>
        {id}
      </Text>
      <TextInput aria-label={`Note on ${id}`} style={styles.text} />
      <Action label="More like this" run={() => navigation.push('Metadata', { id: `${id} more`, type: 'movie' })} />
      <Action label="Instead" run={() => navigation.replace('Metadata', { id: `${id} instead`, type: 'movie' })} />
      <Action label="Drop the middle" run={dropMiddle} />
      <Action label="Back" run={() => navigation.goBack()} />
      <Action label="Events" run={() => setEvents(log.splice(0).join(', '))} />
      <Text role="status" style={styles.text}>
        {events}
      </Text>
    </View>
  );
}

/** The screen stack with the app's store providers, but without the app's screens. */
export default function ScreensPage() {
  return (
    <SafeAreaProvider>
      <GestureHandlerRootView>
        <StoreProviders>
          <OverlayProvider>
            <Screens />
          </OverlayProvider>
        </StoreProviders>
      </GestureHandlerRootView>
    </SafeAreaProvider>
  );
}

function Screens() {
  // The first screen named is where the stack starts, so the list lies at the bottom. The
  // container is kept from setting the document's title.
  return (
    <NavigationContainer documentTitle={{ enabled: false }}>
      <Stack.Navigator screenOptions={{ backgroundColor: '#05080f' }}>
        <Stack.Screen name="Friends" component={ListScreen} />
        <Stack.Screen name="Metadata" component={TitleScreen} />
      </Stack.Navigator>
    </NavigationContainer>
  );
}

const styles = StyleSheet.create({
  action: { padding: 16 },
  text: { padding: 8, color: '#ffffff', fontSize: 16 },
});
