/*
 * Fills a virtualized list with media rows made from two fetched catalogs, for measuring how it
 * scrolls. The effect fetches films and series once, shelvesOf deals them out into overlapping
 * rows, and the list draws these inside the providers set up here. Until both catalogs have
 * arrived the list is empty.
 */
import { LegendList } from '@legendapp/list/react-native';
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { ProfileProvider } from '#/account/ProfileProvider';
import type { CatalogItem } from '#/addons/addonTypes';
import MediaRow from '#/cards/rows/MediaRow';
import { CINEMETA_BASE_URL } from '#/core/constants';
import { AuthProvider } from '#/core/session/AuthProvider';
import { SettingsProvider } from '#/core/settings/SettingsProvider';
import { LibraryProvider } from '#/library/LibraryProvider';
import { httpRequest } from '#/platform/http';

const ROWS = 20;
const TITLES = 40;

interface Shelf {
  title: string;
  items: CatalogItem[];
}

async function fetchTitles(type: string): Promise<CatalogItem[]> {
  const answer = await httpRequest({ url: `${CINEMETA_BASE_URL}/catalog/${type}/top.json` });
  return JSON.parse(answer.text()).metas;
}

/** Every row begins with another title; those that come round again are told apart by their type. */
function shelvesOf(titles: CatalogItem[]): Shelf[] {
  // Needs at least one title, since places are taken modulo the number of titles.
  return Array.from({ length: ROWS }, (_, row) => ({
    title: `Row ${row + 1}`,
    items: Array.from({ length: TITLES }, (_, place) => {
      // Each row starts 7 titles after the one above: row 2 shows titles 14 to 53. The highest
      // place is 19 * 7 + 39 = 172.
      const at = row * 7 + place;
      const item = titles[at % titles.length] as CatalogItem;
      // The suffix counts the rounds through the titles. With 100 of them, place 100 is title 0
      // again, and its type ends in -1 instead of -0.
      return { ...item, type: `${item.type}-${Math.floor(at / titles.length)}` };
    }),
  }));
}

/**
 * One shared function, so the rows get the same handlers at each render.
 */
const nothing = () => {};

/** Twenty rows of forty titles: what the bench scrolls through. */
export default function RowsPage() {
  const [shelves, setShelves] = useState<Shelf[]>([]);
  useEffect(() => {
    // Promise.all keeps the order of its calls, so films come before series whichever answers
    // first.
    Promise.all([fetchTitles('movie'), fetchTitles('series')]).then((lists) => setShelves(shelvesOf(lists.flat())));
  }, []);
  return (
    <AuthProvider>
      <ProfileProvider>
        <SettingsProvider profileId={null}>
          <LibraryProvider>
            <LegendList
              style={styles.page}
              data={shelves}
              keyExtractor={({ title }) => title}
              estimatedItemSize={320}
              renderItem={({ item }) => (
                <View style={styles.row}>
                  <MediaRow {...item} source="Cinemeta" onItemPress={nothing} onViewMorePress={nothing} />
                </View>
              )}
            />
          </LibraryProvider>
        </SettingsProvider>
      </ProfileProvider>
    </AuthProvider>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  row: { paddingTop: 24 },
});
