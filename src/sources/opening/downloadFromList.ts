import type { AddonStream } from '#/addons/addonTypes';
import { sourceIdOf, streamInfoHash } from '#/addons/streams/sourceIdentity';
import type { NetworkState } from '#/core/network';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import type { DownloadsState } from '#/downloads/downloadsState';
import { type DownloadRecord, type DownloadStartResult, downloadKey } from '#/downloads/downloadTypes';
import { t } from '#/i18n/messages';
import { resolvePlayerSession } from '#/playback/session/playerSession';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import type { RowDownloadState } from '../list/SourceRowActions';
import { getParsedStreamInfo } from '../ranking/parsedStreamInfo';
import { streamSizeBytes } from '../ranking/streamOrdering';
import type { SourceNotice } from '../sourceNotices';
import { titleIdentity } from '../streamsRoute';

export function downloadKeyOf(params: StreamsRouteParams): string {
  const { imdbId, season, episode } = titleIdentity(params);
  return downloadKey(imdbId, season, episode);
}

const IDLE: RowDownloadState = { kind: 'idle' };

/** A title has one download, and only the row that it came from shows it. */
export function rowDownloadState(
  record: DownloadRecord | undefined,
  row: AddonStream,
  index: number,
): RowDownloadState {
  if (record?.sourceId !== sourceIdOf(row, index)) return IDLE;
  const { status, bytesDownloaded, totalBytes } = record;
  if (status === 'completed') return { kind: 'saved' };
  if (status !== 'downloading' && status !== 'queued') return IDLE;
  return { kind: 'progress', label: totalBytes > 0 ? `${Math.round((bytesDownloaded / totalBytes) * 100)}%` : '…' };
}

const RESULT_NOTICES: Record<DownloadStartResult | 'already-saved', () => SourceNotice> = {
  started: () => ({ title: t('~obroyo'), message: t('~111i5iw'), mark: 'download' }),
  queued: () => ({ title: t('~f3981c'), message: t('~13nq4zh'), mark: 'download' }),
  'already-saved': () => ({ title: t('~mm4dm0'), message: t('~dioe5l'), mark: 'download' }),
  'already-this-source': () => ({ title: t('~185lxu3'), message: t('~vyio4m'), mark: 'download' }),
  'exists-other-source': () => ({ title: t('~1wru4le'), message: t('~1qw7fyf'), mark: 'alert' }),
  'no-space': () => ({ title: t('~1bab04i'), message: t('~11rr75q'), mark: 'alert' }),
  unavailable: () => ({ title: 'Downloads unavailable', message: t('~10ezpdz'), mark: 'alert' }),
};

interface DownloadFacts {
  params: StreamsRouteParams;
  settings: Pick<ProfileSettings, 'videoPlayerEngine' | 'downloadWifiOnly'>;
  network: NetworkState;
  downloads: Pick<DownloadsState, 'getDownload' | 'startDownload'>;
}

/** Saves a row for offline use. The answer is what to tell the viewer. */
export async function downloadFromList(row: AddonStream, index: number, facts: DownloadFacts): Promise<SourceNotice> {
  const { params, settings, network, downloads } = facts;
  if (!network.isConnected) return { title: t('~vfm978'), message: t('~1uh4ymd'), mark: 'offline' };
  if (settings.downloadWifiOnly && !network.isWifi)
    return { title: t('~y93284'), message: t('~16rkr4z'), mark: 'no-wifi' };
  const primary = resolvePlayerSession(row, settings)?.primary;
  if (primary?.videoType !== 'progressive') return { title: t('~1memh1l'), message: t('~lwwxjj'), mark: 'alert' };

  const key = downloadKeyOf(params);
  const identity = titleIdentity(params);
  const { season, episode } = identity;
  const wasSaved = downloads.getDownload(key)?.status === 'completed';
  const result = await downloads.startDownload({
    key,
    ...identity,
    type: params.type,
    title: params.title || row.name || t('~o8aycm'),
    ...(episode !== undefined && {
      subtitle: t('~1ewas3a', { season: String(season), episode: String(episode) }),
      episodeTitle: params.episodeTitle,
    }),
    poster: params.poster,
    url: primary.url,
    headers: primary.headers,
    ext: /\.([a-z\d]{2,4})$/i.exec(primary.url.split('?', 1)[0]!)?.[1]?.toLowerCase() ?? 'mp4',
    quality: getParsedStreamInfo(row).resBadge ?? undefined,
    addonId: row.addonId,
    fileIdx: row.fileIdx,
    infoHash: streamInfoHash(row),
    streamName: row.name || row.title,
    sourceId: sourceIdOf(row, index),
    wifiOnly: settings.downloadWifiOnly,
    declaredBytes: streamSizeBytes(row),
  });
  return RESULT_NOTICES[result === 'already-this-source' && wasSaved ? 'already-saved' : result]();
}
