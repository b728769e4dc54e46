import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { useStore } from 'zustand';
import { t } from '#/i18n/messages';
import { libraryCardYearLine } from '#/library/episodes/seriesEpisodeCache';
import { useFinishedTitles } from '#/library/titles/useFinishedTitles';
import { progressEvents } from '#/mediaservers/progressEvents';
import { mediaServerRegistry } from '#/mediaservers/registry/mediaServerRegistry';
import { imdbOfServerItem, type ServerItem } from '#/mediaservers/rules/serverItems';
import { MS_TEXT, serverOfflineBody, serverSignedOutBody, statusLabel } from '#/mediaservers/rules/serverTexts';
import { RemoteAddressOffer } from '#/mediaservers/screens/browsing/RemoteAddressOffer';
import { ServerProgressRow } from '#/mediaservers/screens/browsing/ServerProgressRow';
import { createServerPaneStore } from '#/mediaservers/screens/browsing/serverPaneStore';
import { useServerItemOpener } from '#/mediaservers/screens/browsing/useServerItemOpener';
import { MediaServerLogo } from '#/mediaservers/screens/MediaServerLogo';
import { type LinkedServer, useMediaServers } from '#/mediaservers/useMediaServers';
import { NimboButton } from '#/ui/controls/NimboButton';
import { PullToRefresh } from '#/ui/controls/PullToRefresh';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { CloudOff, Film, RefreshCw } from '#/ui/icons/icons';
import type { CardSize } from '#/ui/layout/cardShape';
import { useRootNavigation } from '#/ui/navigation/routes';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { LibraryItemCard } from './LibraryCards';
import { LibraryRowsSkeleton, PaneHeading, PaneRow, PaneScroll } from './paneParts';

function ServerItemCard({
  item,
  onOpen,
  ...size
}: CardSize & { item: ServerItem; onOpen: (item: ServerItem) => void }) {
  const imdbId = imdbOfServerItem(item);
  // The server's own mark is as old as the list, which isn't reloaded after a film.
  const isFinishedHere = useFinishedTitles().has(imdbId ?? '');
  const line = imdbId
    ? libraryCardYearLine(item.Type === 'Movie' ? 'movie' : 'series', imdbId, item.ProductionYear)
    : MS_TEXT.unmatchedMeta;
  return (
    <LibraryItemCard
      {...size}
      item={{ imdbId }}
      displayTitle={item.Name ?? ''}
      metaLine={item.Type === 'BoxSet' ? t('Collection') : line}
      finished={isFinishedHere || (item.UserData?.Played ?? false)}
      onPress={() => onOpen(item)}
    />
  );
}

/** Loads when the pane is first shown, and reloads if the server's settings have changed since. */
function useServerPane({ entry, signedIn }: LinkedServer, active: boolean) {
  const { getClient } = useMediaServers();
  const [pane] = useState(() => createServerPaneStore(entry.id, getClient));
  const load = () => pane.load(entry.hiddenViews);
  const wanted = JSON.stringify([entry.hiddenViews, entry.address, entry.awayAddress, entry.userId, signedIn]);
  const loaded = useRef('');
  const loadWanted = useEffectEvent(load);
  useEffect(() => {
    if (!active || loaded.current === wanted) return;
    loaded.current = wanted;
    void loadWanted();
  }, [active, wanted]);
  useEffect(() => progressEvents.add((id) => id === entry.id && void pane.reloadInProgress()), [pane, entry.id]);
  // Reloads once a server that was offline or starting is ready, which Home detects by polling.
  const noteOnline = useEffectEvent((id: string) => {
    const { status, isLoading } = pane.store.getState();
    if (id === entry.id && (status === 'offline' || status === 'starting') && !isLoading) void load();
  });
  useEffect(() => mediaServerRegistry.subscribeServerOnline((id) => noteOnline(id)), []);
  return { pane, load };
}

export function MediaServerPane({ server, active }: { server: LinkedServer; active: boolean }) {
  const { entry } = server;
  const { name } = entry;
  const navigation = useRootNavigation();
  const { pane, load } = useServerPane(server, active);
  const { status, isLoading, client, inProgress, rows } = useStore(pane.store);
  const { openServerItem, sheet } = useServerItemOpener();
  const [isPulled, setPulled] = useState(false);
  const open = async (item: ServerItem) => {
    if (client && !(await openServerItem(client, entry, item))) pane.markOffline();
  };
  const pull = () => {
    setPulled(true);
    void load().finally(() => setPulled(false));
  };

  const isSignedOut = status === 'signin' || (server.state !== null && !server.signedIn);
  if (status === 'idle' && !isSignedOut) return <LibraryRowsSkeleton label={t('Loading {name}', { name })} />;
  const problem = { starting: MS_TEXT.starting, error: statusLabel('ERROR') }[status as string];
  const heading = (
    <PaneHeading
      logo={<MediaServerLogo flavor={entry.type} size={20} />}
      title={name}
      subtitle={entry.userName}
      error={problem ?? null}
    >
      <NimboButton
        kind="secondary"
        icon={RefreshCw}
        label={t('Refresh')}
        accessibilityLabel={t('Refresh {name}', { name })}
        busy={isLoading}
        onPress={load}
        style={styles.refresh}
      />
    </PaneHeading>
  );
  if (isSignedOut) {
    return (
      <PaneScroll>
        {heading}
        <View style={styles.notice}>
          <ScreenNotice plain icon={Film} title={MS_TEXT.signInHere} text={serverSignedOutBody(name)}>
            <NimboButton
              label={t('Open Connections')}
              accessibilityLabel={t('Open Connections in Settings')}
              onPress={() => navigation.navigate('MainTabs', { screen: 'Settings', params: { page: 'connections' } })}
            />
          </ScreenNotice>
        </View>
      </PaneScroll>
    );
  }
  return (
    <PullToRefresh refreshing={isPulled} onRefresh={pull}>
      <PaneScroll>
        {heading}
        {status === 'offline' && (
          <View style={styles.offline}>
            <CloudOff size={28} color={colors.textSecondary} />
            <Text role="alert" style={styles.offlineTitle}>
              {MS_TEXT.offline}
            </Text>
            <Text style={styles.offlineText}>{serverOfflineBody(name)}</Text>
            <NimboButton label={t('Try again')} busy={isLoading} onPress={load} style={styles.again} />
            <RemoteAddressOffer entry={entry} />
          </View>
        )}
        {client && inProgress.length > 0 && (
          <View role="group" aria-label={t('In progress')} style={styles.section}>
            <ServerProgressRow client={client} entries={inProgress} onOpen={open} />
          </View>
        )}
        {rows.map((row) => (
          <PaneRow
            key={row.library.id}
            row={{ id: row.library.id, title: row.library.name, items: row.items }}
            keyOf={({ Id }) => Id}
            renderCard={(item, size) => <ServerItemCard {...size} item={item} onOpen={open} />}
            onEndReached={() => pane.loadMore(row)}
          />
        ))}
        {status === 'ready' && rows.length + inProgress.length === 0 && (
          <View style={styles.notice}>
            <ScreenNotice plain icon={Film} title={MS_TEXT.libraryEmpty} />
          </View>
        )}
      </PaneScroll>
      {sheet}
    </PullToRefresh>
  );
}

const styles = StyleSheet.create({
  refresh: { minHeight: 40, minWidth: 112 },
  notice: { flex: 1, minHeight: 360 },
  section: { paddingBottom: 26 },
  offline: {
    alignItems: 'center',
    gap: 8,
    marginHorizontal: 16,
    marginBottom: 24,
    padding: 20,
    borderRadius: radius.xl,
    backgroundColor: 'rgba(255, 255, 255, 0.04)',
  },
  offlineTitle: { color: colors.text, fontSize: 18, fontWeight: '800' },
  offlineText: { maxWidth: 320, color: colors.textSecondary, fontSize: 14, lineHeight: 20, textAlign: 'center' },
  again: { minWidth: 140, marginTop: 6 },
});
