import { useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, TextInput, View } from 'react-native';
import { useProfiles } from '#/account/ProfileProvider';
import { StateHolders } from '#/app/providers';
import { useAuth } from '#/core/AuthProvider';
import { filterDismissedContinueWatching } from '#/library/history/continueWatchingDismissals';
import { isVisibleContinueWatchingItem } from '#/library/history/historyProgressRules';
import { useLibrary, useLibraryStore } from '#/library/LibraryProvider';

function Action({ label, run }: { label: string; run: () => unknown }) {
  return (
    <Pressable role="button" aria-label={label} onPress={run} style={styles.button}>
      <Text style={styles.text}>{label}</Text>
    </Pressable>
  );
}

function List({ name, lines }: { name: string; lines: readonly string[] }) {
  return (
    <View role="list" aria-label={name} style={styles.group}>
      <Text style={styles.text}>{name}</Text>
      {lines.map((line) => (
        <Text key={line} role="listitem" style={styles.text}>
          {line}
        </Text>
      ))}
    </View>
  );
}

function Library() {
  const auth = useAuth();
  const { profiles, activeProfile, switchProfile } = useProfiles();
  const titles = useLibrary((state) => state.library);
  const history = useLibrary((state) => state.history);
  const dismissals = useLibrary((state) => state.cwDismissals);
  const library = useLibraryStore();
  const [id, setId] = useState('');
  const now = () => new Date().toISOString();
  const watching = filterDismissedContinueWatching(history.filter(isVisibleContinueWatchingItem), history, dismissals);
  return (
    <ScrollView>
      <View style={styles.group}>
        <Text role="heading" style={styles.text}>
          {activeProfile?.name ?? 'Nobody'}
        </Text>
        <Action label="Continue without account" run={auth.continueWithoutAccount} />
        <TextInput aria-label="Title" value={id} onChangeText={setId} style={styles.text} />
        <Action
          label="Add"
          run={() => library.getState().addToLibrary({ imdbId: id, type: 'movie', title: id, addedAt: now() })}
        />
        <Action label="Remove" run={() => library.getState().removeFromLibrary(id)} />
        <Action
          label="Watch ten minutes"
          run={() =>
            library
              .getState()
              .updateProgress(
                { imdbId: id, type: 'movie', title: id, duration: 5400, currentTime: 600, watchedAt: now() },
                false,
                'exit',
              )
          }
        />
        <Action label="Take off the list" run={() => library.getState().removeFromContinueWatching(id)} />
        <Action
          label="Register"
          run={() => auth.register({ email: `${id}@example.org`, username: id, password: 'Password1' })}
        />
        {profiles.map((profile) => (
          <Action key={profile.id} label={`Be ${profile.name}`} run={() => switchProfile(profile.id)} />
        ))}
      </View>
      <List name="Library" lines={titles.map(({ imdbId }) => imdbId)} />
      <List name="Continue watching" lines={watching.map(({ imdbId, currentTime }) => `${imdbId} at ${currentTime}`)} />
    </ScrollView>
  );
}

/** What a profile saved and watched, without the screens that show it: /dev.html?page=library */
export default function LibraryPage() {
  return (
    <StateHolders>
      <Library />
    </StateHolders>
  );
}

const styles = StyleSheet.create({
  group: { padding: 12, gap: 12 },
  text: { color: '#ffffff', fontSize: 14 },
  button: { padding: 12, borderRadius: 8, backgroundColor: '#1c2433' },
});
