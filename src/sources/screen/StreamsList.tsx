import { useRef, useState } from 'react';
import { Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { AddonStream } from '#/addons/addonTypes';
import { emptyResultTitle } from '#/addons/streams/streamAvailability';
import { isLiveTvType } from '#/addons/titles/titleTypes';
import { fetchNetworkState } from '#/core/network';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { useDownloads, useDownloadsStore } from '#/downloads/DownloadProvider';
import { fileMissingText } from '#/downloads/downloadErrors';
import { t } from '#/i18n/messages';
import { useMediaServers } from '#/mediaservers/useMediaServers';
import { NimboButton } from '#/ui/controls/NimboButton';
import { AlertCircle, Play } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { needsP2p } from '../autoPicks/nextStep';
import { isUnsearchable, NoResultsBlock, UnsearchableServerState } from '../list/EmptyStates';
import { SourceList } from '../list/SourceList';
import { downloadFromList, downloadKeyOf, rowDownloadState } from '../opening/downloadFromList';
import { wasNoSharers } from '../p2p/p2pService';
import { endPlayAttempt } from '../playAttempts';
import { scanEndMessage } from '../search/scanRules';
import { type SourceScan, shownRowsOf } from '../search/sourceScan';
import { deadLinksOf } from '../streamsRoute';
import { useShowNotice } from '../useShowNotice';
import { downloadedRow, type StreamsStore } from './streamsStore';

interface StreamsListProps {
  streams: StreamsStore;
  scan: SourceScan;
  /** Space above the first row. */
  gap: number;
  onScrolled?: (offset: number) => void;
}

/** The sources screen's list, with rows from media servers, downloads, and notices about earlier failures. */
export function StreamsList({ streams, scan, gap, onScrolled }: StreamsListProps) {
  const styles = useThemedStyles(themedStyles);
  const navigation = useRootNavigation();
  const insets = useSafeAreaInsets();
  const showNotice = useShowNotice();
  const state = useStoreWhileVisible(streams.store, (input) => input);
  const { params, settings, serverOptions, serverProblem, pickStatus, p2p } = state;
  const downloads = useDownloadsStore();
  const key = downloadKeyOf(params);
  const record = useDownloads(({ getDownload }) => getDownload(key));
  const hasDownloads = useDownloads(({ downloadsAvailable }) => downloadsAvailable) && settings.downloadsEnabled;
  // Live channels can't be downloaded, since many are an endless file that would fill the disk. Recordings can be
  // downloaded, and have an `episodeId`.
  const canDownload = hasDownloads && !(isLiveTvType(params.type) && !params.episodeId);

  const hasOnlyTorrents = needsP2p(state);
  const rows = hasOnlyTorrents ? [] : shownRowsOf(state.scan, serverOptions);
  const failedLinks = deadLinksOf(params);
  // If the add-ons are unreachable too, the links aren't marked as dead, since the network has failed.
  const isOutage = state.scan.end?.kind === 'unreachable' || state.scan.end?.kind === 'offline';
  const [excused, setExcused] = useState<typeof failedLinks>();
  if (isOutage && excused !== failedLinks) setExcused(failedLinks);
  const deadLinks = failedLinks === excused ? undefined : failedLinks;
  const isDead = ({ url }: AddonStream) => url !== undefined && deadLinks?.urls.includes(url);
  const best =
    rows.find((row) => !isDead(row) && !wasNoSharers(p2p, row)) ?? rows.find((row) => !isDead(row)) ?? rows[0];
  const { activeServers } = useMediaServers();
  const hasOnlyServers = state.scan.streamAddons.length === 0 && activeServers.length > 0;
  const message =
    hasOnlyTorrents || hasOnlyServers
      ? t('Nothing playable was found for this title.')
      : scanEndMessage(state.scan.end);
  const isOffline = state.scan.end?.kind === 'offline' && !hasOnlyTorrents;
  const title = isOffline ? t('No connection') : emptyResultTitle(message);
  const unsearchable = activeServers.find(isUnsearchable);
  // When the device is offline, a missing server isn't mentioned, since none is reachable.
  const isServerMissed = unsearchable !== undefined && !isOffline && !hasOnlyTorrents;
  const emptyBlock = message ? <NoResultsBlock title={title} message={message} onRetry={streams.retry} /> : null;

  const pickNotice = deadLinks
    ? t('This link no longer works. Pick another source.')
    : pickStatus === 'saved-source-missing'
      ? t('Your last source is not available. Pick another one.')
      : pickStatus === 'saved-source-off' &&
        t('Your last source is a P2P stream, and P2P is turned off. Pick it to turn P2P on, or pick another source.');

  // Ignores the second tap of a double tap, while the first one starts the download.
  const isStarting = useRef(false);
  const start = async (row: AddonStream, index: number) => {
    const network = await fetchNetworkState();
    return downloadFromList(row, index, { params, settings, network, downloads: downloads.getState() });
  };
  const onDownload = async (row: AddonStream, index: number) => {
    if (isStarting.current) return;
    isStarting.current = true;
    const notice = await start(row, index).finally(() => {
      isStarting.current = false;
    });
    showNotice(notice);
  };
  const onOpenDownloads = () => {
    if (!isStarting.current) navigation.navigate('Downloads');
  };
  const playOffline = async () => {
    const saved = await downloads.getState().getExistingDownload(key);
    if (saved?.filePath) return streams.choose(downloadedRow(saved.filePath));
    endPlayAttempt('offline_missing');
    showNotice({ ...fileMissingText(), mark: 'alert' });
  };

  return (
    <SourceList
      scan={scan}
      variant="screen"
      rows={rows}
      awaitsOthers={state.serversPending}
      bottomInset={insets.bottom}
      onScrolled={onScrolled}
      rowProps={(row, index) => ({
        onPress: streams.choose,
        download: canDownload && !('mediaServer' in row) ? rowDownloadState(record, row, index) : null,
        onDownload,
        onOpenDownloads,
        statusNote: isDead(row) ? t('Link no longer works') : undefined,
        best: row === best,
        hidePlay: true,
      })}
      header={
        <View style={{ paddingTop: gap }}>
          {canDownload && record?.status === 'completed' && (
            <NimboButton label={t('Play offline')} icon={Play} onPress={playOffline} style={styles.offline} />
          )}
          {serverProblem && serverOptions.length === 0 && <Notice text={serverProblem} />}
          {pickNotice && <Notice text={pickNotice} />}
        </View>
      }
      reason={
        isServerMissed ? (
          <UnsearchableServerState server={unsearchable} onRetry={streams.retry} />
        ) : hasOnlyServers ? (
          emptyBlock
        ) : null
      }
      emptyBlock={emptyBlock}
    />
  );
}

function Notice({ text }: { text: string }) {
  const styles = useThemedStyles(themedStyles);
  const { warning } = useThemeColors();
  return (
    <View role="status" style={styles.notice}>
      <AlertCircle size={18} color={warning} />
      <Text style={styles.noticeText}>{text}</Text>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  offline: { marginBottom: 10 },
  notice: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    marginBottom: 10,
    paddingHorizontal: 14,
    paddingVertical: 11,
    borderRadius: radius.lg,
    backgroundColor: withAlpha(colors.warning, 0.13),
  },
  noticeText: { flex: 1, color: colors.text, fontSize: 13, lineHeight: 18, fontWeight: '600' },
}));
