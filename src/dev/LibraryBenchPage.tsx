import { useState } from 'react';
import { Pressable, StyleSheet, Text, TextInput, View } from 'react-native';
import { useProfiles } from '#/account/ProfileProvider';
import { StoreProviders } from '#/app/providers';
import { ARTWORK_BASE_URL } from '#/cards/artwork/imageHosts';
import { MAX_HISTORY_ITEMS } from '#/core/constants';
import { useAuth } from '#/core/session/AuthProvider';
import { guestHistoryKey, guestLibraryKey, guestSession } from '#/core/session/guestSession';
import { storage } from '#/core/storage';
import { writeStoredRows } from '#/core/storedRows';
import { historyItemKey } from '#/library/history/historyItem';
import { useLibraryStore } from '#/library/LibraryProvider';

const TITLES = 5000;

function Action({ label, run }: { label: string; run: () => unknown }) {
  return (
    <Pressable role="button" aria-label={label} onPress={run} style={styles.button}>
      <Text style={styles.text}>{label}</Text>
    </Pressable>
  );
}

/** Gives the guest a large library and history. */
function fill(): void {
  // Without guest mode, "Continue without account" would delete the data stored here.
  guestSession.enter();
  const at = (index: number) => new Date(Date.now() - index * 3_600_000).toISOString();
  const rows = Array.from({ length: TITLES }, (_, index) => ({
    imdbId: `tt${1_000_000 + index}`,
    type: 'movie',
    title: `The film with the number ${index}`,
    year: 1950 + (index % 70),
    // A sample's poster. Without `/./`, the app would recognise the artwork service's URL, and request the poster for
    // `imdbId` instead.
    poster: `${ARTWORK_BASE_URL}/./poster/medium/tt99${10_001 + (index % 28)}/img`,
    genres: ['Drama', 'Comedy'],
    addedAt: at(index),
    updatedAt: at(index),
    savedAt: at(index),
  }));
  writeStoredRows(storage, guestLibraryKey, [], rows, ({ imdbId }) => imdbId);
  const watched = rows.slice(0, MAX_HISTORY_ITEMS).map(({ imdbId, type, title, poster, addedAt }) => ({
    imdbId,
    type,
    title,
    poster,
    duration: 5400,
    currentTime: 600,
    progress: 11,
    streamUrl: `https://films.example.org/${imdbId}/film.mp4`,
    watchedAt: addedAt,
  }));
  writeStoredRows(storage, guestHistoryKey, [], watched, historyItemKey);
}

/** Median time in milliseconds for which `run` blocks the page, including the time to store its changes. */
async function timeOf(run: () => void): Promise<number> {
  const times: number[] = [];
  for (let turn = 0; turn < 20; turn++) {
    await new Promise((resolve) => setTimeout(resolve, 50));
    const began = performance.now();
    run();
    // Waits for the microtasks in which the changes are stored.
    for (let step = 0; step < 5; step++) await null;
    times.push(performance.now() - began);
  }
  return times.sort((a, b) => a - b)[10]!;
}

function Controls() {
  const auth = useAuth();
  const name = useProfiles(({ activeProfile }) => activeProfile?.name);
  const library = useLibraryStore();
  const [times, setTimes] = useState('');
  const imdbId = 'tt1000001';
  const register = () => auth.register({ email: 'library@example.org', username: 'library', password: 'Password1' });
  const measure = async () => {
    const film = { imdbId, type: 'movie', title: imdbId, duration: 5400, currentTime: 600 } as const;
    const save = await timeOf(() =>
      library.getState().updateProgress({ ...film, watchedAt: new Date().toISOString() }, true, 'exit'),
    );
    const edit = await timeOf(() => library.getState().toggleFavorite(imdbId));
    setTimes(`${save.toFixed(1)} ms for a save, ${edit.toFixed(1)} ms for an edit`);
  };

  return (
    <View style={styles.group}>
      <Text role="heading" style={styles.text}>
        {name ?? 'Nobody'}
      </Text>
      <Action label="Continue without account" run={auth.continueWithoutAccount} />
      <Action label="Register" run={register} />
      {auth.user && <TextInput aria-label="Code" onChangeText={auth.verifyEmail} style={styles.text} />}
      <Action label="Measure" run={measure} />
      <Text role="status" style={styles.text}>
        {times}
      </Text>
    </View>
  );
}

/** For the benches: gives the guest 5,000 titles and 500 rows of history, and times edits of them. /dev.html?page=libraryBench */
export default function LibraryBenchPage() {
  useState(fill);
  return (
    <StoreProviders>
      <Controls />
    </StoreProviders>
  );
}

const styles = StyleSheet.create({
  group: { padding: 12, gap: 12 },
  text: { color: '#ffffff', fontSize: 14 },
  button: { padding: 12, borderRadius: 8, backgroundColor: '#1c2433' },
});
