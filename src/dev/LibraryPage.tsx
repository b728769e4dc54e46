/*
 * Drives the library store with plain buttons and prints the results as text lists, so that
 * saving, watching and dismissing can be tried without the app's screens. LibraryPage first fills
 * the guest's storage if the query asks for titles, then mounts the state holders, and Library
 * reads from and writes to the stores they provide. Each button acts on the text typed into the
 * Title box, on the session or on a profile; the lists follow from the store's state. Measure
 * times two store writes and puts the result into the status line.
 */
import { useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, TextInput, View } from 'react-native';
import { useProfiles } from '#/account/ProfileProvider';
import { StateHolders } from '#/app/providers';
import { MAX_HISTORY_ITEMS } from '#/core/constants';
import { useAuth } from '#/core/session/AuthProvider';
import { guestHistoryKey, guestLibraryKey } from '#/core/session/guestSession';
import { keyValueStorage } from '#/core/storage';
import { writeStoredRows } from '#/core/storedRows';
import { filterDismissedContinueWatching } from '#/library/history/continueWatchingDismissals';
import { historyItemKey } from '#/library/history/historyItem';
import { isVisibleContinueWatchingItem } from '#/library/history/historyProgressRules';
import { useLibrary, useLibraryStore } from '#/library/LibraryProvider';

/**
 * Applies to each list separately, after filtering. With 5000 titles stored, the page still draws
 * at most 20 lines of the library, so drawing doesn't swamp what Measure is after.
 */
const MOST_LINES = 20;

/**
 * The result of run is ignored, which is why its type is unknown: both plain and async functions
 * fit. An async one has to report by itself, as measure does through the status line.
 */
function Action({ label, run }: { label: string; run: () => unknown }) {
  return (
    <Pressable role="button" aria-label={label} onPress={run} style={styles.button}>
      <Text style={styles.text}>{label}</Text>
    </Pressable>
  );
}

/**
 * Each line is also its React key, so the lines of one list must differ from each other.
 */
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

/** A long life of watching, for the guest. */
function fill(titles: number): void {
  // One hour further back per index: index 0 is now and index 24 is a day ago. The rows are
  // therefore ordered from newest to oldest.
  const at = (index: number) => new Date(Date.now() - index * 3_600_000).toISOString();
  // Ids count up from tt1000000, so the second row is tt1000001, the one that Measure edits. Years
  // run from 1950 to 2019 and then start over: index 70 is 1950 again. A count that isn't a number
  // gives no rows, since Array.from takes a NaN length as 0.
  const rows = Array.from({ length: titles }, (_, index) => ({
    imdbId: `tt${1_000_000 + index}`,
    type: 'movie',
    title: `The film with the number ${index}`,
    year: 1950 + (index % 70),
    poster: `https://pictures.example.org/posters/medium/tt${1_000_000 + index}.jpg`,
    genres: ['Drama', 'Comedy'],
    addedAt: at(index),
    updatedAt: at(index),
    savedAt: at(index),
  }));
  writeStoredRows(keyValueStorage, guestLibraryKey, [], rows, ({ imdbId }) => imdbId);
  // Takes the newest rows, because the slice starts at index 0. 600 of 5400 seconds is 11.1
  // percent, hence a progress of 11; change the three together.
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
  writeStoredRows(keyValueStorage, guestHistoryKey, [], watched, historyItemKey);
}

/** Milliseconds that the page stands still for, with what it writes. */
async function timeOf(run: () => void): Promise<number> {
  const times: number[] = [];
  for (let turn = 0; turn < 20; turn++) {
    // Lets timers and drawing left over from the turn before run while the clock is stopped.
    await new Promise((resolve) => setTimeout(resolve, 50));
    const began = performance.now();
    run();
    // The store is saved at the end of the task.
    for (let step = 0; step < 5; step++) await null;
    // Awaiting null yields to promise callbacks but not to timers or other tasks. The time thus
    // covers run and a short chain of callbacks queued behind it, and not the next task.
    times.push(performance.now() - began);
  }
  // The comparator is needed because sort compares as text by default, which puts 10 before 9.
  // Index 10 of 20 sorted times is the upper median, so a few slow turns hardly count. It has to
  // move if the number of turns changes.
  return times.sort((a, b) => a - b)[10]!;
}

function Library() {
  const auth = useAuth();
  const { profiles, activeProfile, switchProfile } = useProfiles();
  const titles = useLibrary((state) => state.library);
  const history = useLibrary((state) => state.history);
  const dismissals = useLibrary((state) => state.cwDismissals);
  const library = useLibraryStore();
  const [id, setId] = useState('');
  const [times, setTimes] = useState('');
  const now = () => new Date().toISOString();
  // The button leaves deferPush at false, while measure passes true. The typed text serves as both
  // id and title.
  const watch = (deferPush = false) =>
    library
      .getState()
      .updateProgress(
        { imdbId: id, type: 'movie', title: id, duration: 5400, currentTime: 600, watchedAt: now() },
        deferPush,
        'exit',
      );
  // The two runs follow one another, since overlapping they would count each other's work. The
  // first saves the typed title, so the box should hold an id before Measure is pressed.
  const measure = async () => {
    const save = await timeOf(() => watch(true));
    // This id is the second row that fill writes, so it is in the guest's library if the page was
    // opened with two titles or more.
    const edit = await timeOf(() => library.getState().toggleFavorite('tt1000001'));
    setTimes(`${save.toFixed(1)} ms for a save, ${edit.toFixed(1)} ms for an edit`);
  };
  // The dismissal filter gets the visible items to choose from, and the whole history beside them.
  // This is worked out again at each render, so a change to history or dismissals shows at once.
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
        <Action label="Watch ten minutes" run={() => watch()} />
        <Action label="Take off the list" run={() => library.getState().removeFromContinueWatching(id)} />
        <Action
          label="Register"
          run={() => auth.register({ email: `${id}@example.org`, username: id, password: 'Password1' })}
        />
        <Action label="Measure" run={measure} />
        <Text role="status" style={styles.text}>
          {times}
        </Text>
        {profiles.map((profile) => (
          <Action key={profile.id} label={`Be ${profile.name}`} run={() => switchProfile(profile.id)} />
        ))}
      </View>
      <List name="Library" lines={titles.slice(0, MOST_LINES).map(({ imdbId }) => imdbId)} />
      <List
        name="Continue watching"
        lines={watching.slice(0, MOST_LINES).map(({ imdbId, currentTime }) => `${imdbId} at ${currentTime}`)}
      />
    </ScrollView>
  );
}

/**
 * What a profile saved and watched, without the screens that show it: /dev.html?page=library
 * With &titles=5000 the guest has as many, and 500 rows of history.
 */
export default function LibraryPage({ query }: { query: URLSearchParams }) {
  // A state initializer runs during the first render, before the providers below are rendered, so
  // the rows are already stored when those mount. An effect here would run after the children's
  // effects. Without titles in the query nothing is written and the stored data stays as it was.
  useState(() => query.has('titles') && fill(Number(query.get('titles'))));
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
