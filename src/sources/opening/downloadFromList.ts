import type { AddonStream } from '#/addons/addonTypes';
import { fileLineOf, sourceIdOf, streamInfoHash } from '#/addons/streams/sourceIdentity';
import type { NetworkState } from '#/core/network';
import { orRestartHint } from '#/core/requests/restartHint';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import { omitNullish } from '#/core/values/records';
import type { DownloadsState } from '#/downloads/downloadsState';
import { type DownloadRecord, type DownloadStartResult, downloadKey } from '#/downloads/downloadTypes';
import { t } from '#/i18n/messages';
import { resolvePlayerSession } from '#/playback/session/playerSession';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import type { RowDownloadState } from '../list/SourceRowActions';
import { getParsedStreamInfo } from '../ranking/parsedStreamInfo';
import { streamSizeBytes } from '../ranking/streamOrdering';
import type { SourceNotice } from '../sourceNotices';
import { type TitleIdentity, titleIdentity } from '../streamsRoute';

/** Episodes that the history can't track are identified by `episodeId`, not by season and episode number. */
function savedIdentity(params: StreamsRouteParams): TitleIdentity & { episodeId?: string } {
  const identity = titleIdentity(params);
  const { season, episode, episodeId } = params;
  return identity.season === undefined && episodeId
    ? { ...identity, ...omitNullish({ season, episode }), episodeId }
    : identity;
}

export function downloadKeyOf(params: StreamsRouteParams): string {
  const { imdbId, season, episode, episodeId } = savedIdentity(params);
  return episodeId ? downloadKey(episodeId) : downloadKey(imdbId, season, episode);
}

const IDLE: RowDownloadState = { kind: 'idle' };

/** A title has one download, which is shown only on the row of its source. */
export function rowDownloadState(
  record: DownloadRecord | undefined,
  row: AddonStream,
  index: number,
): RowDownloadState {
  if (!record || record.sourceId !== sourceIdOf(row, index)) return IDLE;
  const { status, bytesDownloaded, totalBytes } = record;
  if (status === 'completed') return { kind: 'saved' };
  if (status !== 'downloading' && status !== 'queued') return IDLE;
  return { kind: 'progress', label: totalBytes > 0 ? `${Math.round((bytesDownloaded / totalBytes) * 100)}%` : '…' };
}

const RESULT_NOTICES: Record<DownloadStartResult, (wasSaved: boolean) => SourceNotice> = {
  started: () => ({
    title: t('Saving offline'),
    message: t('It’s downloading. When it finishes you can play it offline from this screen.'),
    mark: 'download',
  }),
  queued: () => ({
    title: t('Added to the queue'),
    message: t('Two downloads are already running. This one starts by itself when one of them finishes.'),
    mark: 'download',
  }),
  'already-this-source': (wasSaved) => ({
    title: wasSaved ? t('Already saved') : t('Already downloading'),
    message: wasSaved ? t('This source is already saved offline.') : t('This source is already downloading.'),
    mark: 'download',
  }),
  'exists-other-source': (wasSaved) => ({
    title: wasSaved ? t('Already saved') : t('A different source is downloading'),
    message: t(
      'Only one saved file per episode is supported. Remove the other download in Downloads before saving this source.',
    ),
    mark: 'alert',
  }),
  'no-space': () => ({
    title: t('Not enough space'),
    message: t('There is not enough free storage on this device to download this. Free some space and try again.'),
    mark: 'alert',
  }),
  unavailable: () => ({
    title: t('Downloads unavailable'),
    message: orRestartHint(t('Offline downloads need the downloads module enabled in this build.')),
    mark: 'alert',
  }),
};

interface DownloadContext {
  params: StreamsRouteParams;
  settings: Pick<ProfileSettings, 'videoPlayerEngine' | 'downloadWifiOnly'>;
  network: NetworkState;
  downloads: Pick<DownloadsState, 'getDownload' | 'startDownload'>;
}

/** Downloads a row's stream. Resolves to the notice for the viewer. */
export async function downloadFromList(row: AddonStream, index: number, info: DownloadContext): Promise<SourceNotice> {
  const { params, settings, network, downloads } = info;
  if (!network.isConnected)
    return {
      title: t('No connection'),
      message: t('Connect to the internet to save this for offline.'),
      mark: 'offline',
    };
  if (settings.downloadWifiOnly && !network.isWifi)
    return {
      title: t('Wi-Fi only'),
      message: t(
        'Downloads are set to Wi-Fi only. Connect to Wi-Fi, or turn off “Download on Wi-Fi only” in Settings.',
      ),
      mark: 'no-wifi',
    };
  const primary = resolvePlayerSession(row, settings)?.primary;
  if (primary?.videoType !== 'progressive')
    return {
      title: t('Can’t save this source'),
      message: t('This source can only be streamed. Pick a direct (progressive) source to make it available offline.'),
      mark: 'alert',
    };

  const key = downloadKeyOf(params);
  const identity = savedIdentity(params);
  const { season, episode } = identity;
  const wasSaved = downloads.getDownload(key)?.status === 'completed';
  const result = await downloads.startDownload({
    key,
    ...identity,
    type: params.type,
    title: params.title || row.name || t('Untitled'),
    ...(season !== undefined &&
      episode !== undefined && {
        subtitle: t('S{season} E{episode}', { season: String(season), episode: String(episode) }),
      }),
    episodeTitle: params.episodeTitle,
    poster: params.poster,
    url: primary.url,
    headers: primary.headers,
    ext: /\.([a-z\d]{2,4})$/i.exec(primary.url.split('?', 1)[0]!)?.[1]?.toLowerCase() ?? 'mp4',
    quality: getParsedStreamInfo(row).resBadge ?? undefined,
    addonId: row.addonId,
    fileIdx: row.fileIdx,
    infoHash: streamInfoHash(row),
    streamName: row.name || row.title,
    fileLine: fileLineOf(row),
    sourceId: sourceIdOf(row, index),
    wifiOnly: settings.downloadWifiOnly,
    declaredBytes: streamSizeBytes(row),
  });
  return RESULT_NOTICES[result](wasSaved);
}
