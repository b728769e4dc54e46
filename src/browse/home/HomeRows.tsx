import { type ReactNode, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import ContinueWatchingRow from '#/cards/continueWatching/ContinueWatchingRow';
import type { HomeRow } from '#/cards/rows/homeRow';
import MediaRow from '#/cards/rows/MediaRow';
import { useSettings } from '#/core/settings/SettingsProvider';
import { NimboIn } from '#/ui/motion/NimboIn';
import { useRootNavigation } from '#/ui/navigation/routes';
import { useSharedContinueFeed } from './continue/useContinueFeed';
import { useDownloadedIds } from './continue/useDownloadedIds';
import { openCatalog, openTitle } from './homePresses';

const EDGE = 16;

/** Titles in progress: in Kinzo, or on media servers if `row` is given. */
export function ContinueRow({ row }: { row?: HomeRow }) {
  const { entries, episodeSignals, open, openMenu } = useSharedContinueFeed();
  const layout = useSettings(({ settings }) => settings.continueWatchingLayout);
  const downloadedIds = useDownloadedIds(entries);
  const shared = { layout, edgePadding: EDGE, onPress: open };
  return row ? (
    <ContinueWatchingRow {...shared} title={row.title} items={row.continueItems ?? []} />
  ) : (
    <ContinueWatchingRow
      {...shared}
      items={entries}
      releaseSignals={episodeSignals}
      downloadedIds={downloadedIds}
      onLongPress={openMenu}
    />
  );
}

export function TitleRow({ row, onEndReached }: { row: HomeRow; onEndReached: () => void }) {
  const navigation = useRootNavigation();
  return (
    <MediaRow
      title={row.title}
      source={row.source}
      items={row.items}
      onItemPress={(item) => openTitle(navigation, item)}
      onViewMorePress={() => openCatalog(navigation, row)}
      onEndReached={onEndReached}
    />
  );
}

const LAST_ANIMATED_INDEX = 5;

interface EnteringRowProps {
  id: string;
  index: number;
  /** Ids of rows that have appeared. Scrolling unmounts rows, and they return without an animation. */
  seen: Set<string>;
  width: number;
  children: ReactNode;
}

/** Animates the first rows in, one after another. */
export function EnteringRow({ id, index, seen, width, children }: EnteringRowProps) {
  const [enters] = useState(() => index <= LAST_ANIMATED_INDEX && !seen.has(id));
  useEffect(() => void seen.add(id), [id, seen]);
  const style = [styles.place, { maxWidth: width }];
  return enters ? (
    <NimboIn index={index} style={style}>
      {children}
    </NimboIn>
  ) : (
    <View style={style}>{children}</View>
  );
}

const styles = StyleSheet.create({
  place: { width: '100%', alignSelf: 'center', paddingBottom: 26 },
});
