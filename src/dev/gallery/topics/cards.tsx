import { type ReactNode, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { ProfileProvider } from '#/account/ProfileProvider';
import type { CatalogItem } from '#/addons/addonTypes';
import { metahubPosterUrl } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { RatingCluster } from '#/cards/badges/RatingCluster';
import ContinueWatchingRow from '#/cards/continueWatching/ContinueWatchingRow';
import type { ContinueEntry } from '#/cards/continueWatching/continueCardData';
import MediaRow from '#/cards/rows/MediaRow';
import { CINEMETA_BASE_URL } from '#/core/constants';
import { AuthProvider } from '#/core/session/AuthProvider';
import { SettingsProvider } from '#/core/settings/SettingsProvider';
import { LibraryProvider } from '#/library/LibraryProvider';
import { httpRequest } from '#/platform/http';
import { Examples, Section } from '../Section';

function useTitles(catalog: string): CatalogItem[] {
  const [titles, setTitles] = useState<CatalogItem[]>([]);
  useEffect(() => {
    httpRequest({ url: `${CINEMETA_BASE_URL}/catalog/${catalog}.json` }).then((response) =>
      setTitles(JSON.parse(response.text()).metas),
    );
  }, [catalog]);
  return titles;
}

const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();

/** Creates all entries anew on every change, as the library does. */
function entriesOf(films: CatalogItem[], series: CatalogItem[], progress: number): ContinueEntry[] {
  const common = { duration: 6000, season: 1, episode: 4 };
  return [
    ...films.slice(0, 4).map(({ id, name }, index) => ({
      imdbId: id,
      type: 'movie' as const,
      title: name,
      progress: index === 0 ? progress : 20 * index,
      duration: index === 3 ? 0 : 6000,
      watchedAt: hoursAgo(index * 2),
    })),
    ...series.slice(0, 3).map(({ id, name }, index) => ({
      ...common,
      imdbId: id,
      type: 'series' as const,
      title: name,
      progress: 35,
      watchedAt: hoursAgo(index * 2 + 1),
      ...(index === 1 && { isNextUp: true, nextSeason: 2, nextEpisode: 1 }),
    })),
  ];
}

function Rows() {
  const films = useTitles('movie/top');
  const series = useTitles('series/top');
  const [progress, setProgress] = useState(40);
  const entries = entriesOf(films, series, progress);
  const signals = { [series[0]?.id ?? '']: { newEpisodeCount: 3, isRecent: true } };
  const downloaded = new Set([films[1]?.id ?? '']);
  const wide = films.map((film) => ({ ...film, poster: film.background, posterShape: 'landscape' }));
  const nothing = () => {};
  return (
    <View style={styles.rows}>
      {(['horizontal-backdrop', 'default', 'horizontal-poster'] as const).map((layout) => (
        <ContinueWatchingRow
          key={layout}
          items={entries}
          layout={layout}
          releaseSignals={signals}
          downloadedIds={downloaded}
          edgePadding={16}
          onPress={() => setProgress((progress + 10) % 100)}
        />
      ))}
      <MediaRow title="Popular films" source="Cinemeta" items={films} onItemPress={nothing} onViewMorePress={nothing} />
      <MediaRow title="Popular series" items={series} onItemPress={nothing} />
      <MediaRow title="On the big screen" items={wide} onItemPress={nothing} />
    </View>
  );
}

function Providers({ children }: { children: ReactNode }) {
  return (
    <AuthProvider>
      <ProfileProvider>
        <SettingsProvider profileId={null}>
          <LibraryProvider>{children}</LibraryProvider>
        </SettingsProvider>
      </ProfileProvider>
    </AuthProvider>
  );
}

export default function Cards() {
  return (
    <Providers>
      <Rows />
      <Section title="Pictures: the second address, the label, and nothing">
        <Examples>
          <View role="figure" aria-label="Second address">
            <NimboImage
              uri={metahubPosterUrl('tt9999999')}
              fallbackUri={metahubPosterUrl('tt9910001')}
              style={styles.poster}
            />
          </View>
          <NimboImage uri={metahubPosterUrl('tt9999999')} fallbackLabel="No picture anywhere" style={styles.poster} />
          <NimboImage style={styles.poster} />
        </Examples>
      </Section>
      <Section title="Badges">
        <Examples>
          <RatingCluster imdb="7.8" tmdb={7.84} />
          <RatingCluster imdb="6.1" tmdbPending />
        </Examples>
      </Section>
    </Providers>
  );
}

const styles = StyleSheet.create({
  rows: { marginHorizontal: -16, marginTop: 20, gap: 28 },
  poster: { width: 110, height: 165, borderRadius: 8 },
});
