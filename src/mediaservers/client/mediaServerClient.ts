import { asRecord, type Fields, numberOrNull, recordsIn, textOrNull } from '#/core/values/records';
import { isoTime } from '#/core/values/times';
import { needsDvConversion } from '#/playback/dolbyVision/dolbyVisionRules';
import type { MediaSegmentRecord } from '#/playback/segments/mediaServerSkipSegments';
import { msToTicks, serverText } from '../rules/serverItems';
import { type TrickplayInfo, trickplayFor } from '../thumbnails/trickplay';
import { type DeviceProfile, DIRECT_PLAY_PROFILE, MAX_BITRATE } from './deviceProfile';
import { embyMarkerSegments, playsDirectly, readMediaSource, type ServerMediaSource } from './mediaSources';
import { ServerLibrary } from './serverLibrary';
import { SHORT_TIMEOUT_MS } from './serverSession';
import { DISKS_TIMEOUT_MS, type TransportOptions } from './serverTransport';

export interface DeviceCapabilities {
  profile: DeviceProfile;
  dolbyVision: boolean;
}

interface PlaybackInfoOptions {
  startMs?: number;
  forceTranscode?: boolean;
  audioStreamIndex?: number;
  subtitleStreamIndex?: number;
  mediaSourceId?: string;
}

export interface ServerPlaybackInfo {
  playSessionId: string | null;
  sources: ServerMediaSource[];
  errorCode: string | null;
}

export interface PlaybackReport {
  itemId: string;
  mediaSourceId: string;
  playSessionId: string | null;
  method: 'direct' | 'transcode';
  positionMs: number;
  isPaused?: boolean;
  audioStreamIndex?: number;
  subtitleStreamIndex?: number;
  /** If true, the server keeps its own position. */
  failed?: boolean;
}

/** Sent by default, since a server may otherwise burn in its default subtitle. */
const NO_SUBTITLE = -1;
const SEGMENTS_TIMEOUT_MS = 5000;
const BIF_WIDTH = 320;
const segment = encodeURIComponent;

const reportBody = (report: PlaybackReport) => ({
  ItemId: report.itemId,
  MediaSourceId: report.mediaSourceId,
  PlaySessionId: report.playSessionId ?? undefined,
  PositionTicks: msToTicks(report.positionMs),
  IsPaused: report.isPaused === true,
  CanSeek: true,
  PlayMethod: report.method === 'transcode' ? 'Transcode' : 'DirectPlay',
  AudioStreamIndex: report.audioStreamIndex,
  SubtitleStreamIndex: report.subtitleStreamIndex,
  Failed: report.failed || undefined,
});

const pictureOf = ({ Type, VideoRangeType, ExtendedVideoSubType, DvProfile }: Fields) => ({
  Type: textOrNull(Type),
  VideoRangeType: textOrNull(VideoRangeType),
  ExtendedVideoSubType: textOrNull(ExtendedVideoSubType),
  DvProfile: numberOrNull(DvProfile),
});

/** Client for an Emby or Jellyfin server. Adds playback and its progress reports to the requests of `ServerLibrary`. */
export class MediaServerClient extends ServerLibrary {
  private readonly capabilities: () => Promise<DeviceCapabilities>;

  constructor(options: TransportOptions & { capabilities?: () => Promise<DeviceCapabilities> }) {
    super(options);
    this.capabilities = options.capabilities ?? (async () => ({ profile: DIRECT_PLAY_PROFILE, dolbyVision: false }));
  }

  /** Returns how an item can be played. Requests a conversion if this device can't show the item's Dolby Vision. */
  async playbackInfo(itemId: string, options: PlaybackInfoOptions = {}): Promise<ServerPlaybackInfo> {
    const UserId = this.requireUser();
    const { profile, dolbyVision } = await this.capabilities();
    const body = {
      UserId,
      StartTimeTicks: msToTicks(options.startMs ?? 0),
      AutoOpenLiveStream: false,
      MaxStreamingBitrate: MAX_BITRATE,
      DeviceProfile: profile,
      ...(options.forceTranscode && { EnableDirectPlay: false, EnableDirectStream: false, EnableTranscoding: true }),
      AudioStreamIndex: options.audioStreamIndex,
      SubtitleStreamIndex: options.subtitleStreamIndex ?? NO_SUBTITLE,
      MediaSourceId: options.mediaSourceId || undefined,
    };
    const path = `/Items/${segment(itemId)}/PlaybackInfo`;
    const response = asRecord(await this.call('POST', path, { body, timeoutMs: DISKS_TIMEOUT_MS }));
    const sources = recordsIn(response.MediaSources).filter(({ Id }) => serverText(Id));
    const unshowable = sources.find(
      (source) =>
        playsDirectly(source) && needsDvConversion(recordsIn(source.MediaStreams).map(pictureOf), dolbyVision),
    );
    if (unshowable && !options.forceTranscode) {
      const mediaSourceId = options.mediaSourceId || serverText(unshowable.Id);
      return this.playbackInfo(itemId, { ...options, forceTranscode: true, mediaSourceId });
    }
    return {
      playSessionId: serverText(response.PlaySessionId) || null,
      sources: sources.map((source) => ({
        ...readMediaSource(source, itemId, this),
        // Ignores offers of the unconverted file, which some servers make even if a conversion is requested.
        ...(options.forceTranscode && { supportsDirectPlay: false }),
      })),
      errorCode: serverText(response.ErrorCode) || null,
    };
  }

  /** URL of the unconverted file. */
  streamUrl(source: ServerMediaSource, playSessionId?: string | null): string {
    const Container = source.container?.split(',')[0]?.trim().toLowerCase() || 'mkv';
    const query = { static: true, mediaSourceId: source.id, Container, PlaySessionId: playSessionId };
    return this.url(`/Videos/${segment(source.itemId)}/stream.${segment(Container)}`, query);
  }

  async mediaSegments(itemId: string): Promise<MediaSegmentRecord[]> {
    const timeoutMs = SEGMENTS_TIMEOUT_MS;
    if (this.flavor === 'jellyfin') {
      const { Items } = asRecord(await this.call('GET', `/MediaSegments/${segment(itemId)}`, { timeoutMs }));
      return recordsIn(Items).map(({ Type, StartTicks, EndTicks }) => ({
        Type: textOrNull(Type),
        StartTicks: numberOrNull(StartTicks),
        EndTicks: numberOrNull(EndTicks),
      }));
    }
    const path = this.userPath(`/Items/${segment(itemId)}`);
    const item = asRecord(await this.call('GET', path, { query: { Fields: 'Chapters' }, timeoutMs }));
    return embyMarkerSegments(recordsIn(item.Chapters), numberOrNull(item.RunTimeTicks));
  }

  async trickplay(itemId: string, mediaSourceId: string): Promise<TrickplayInfo | null> {
    if (this.flavor !== 'jellyfin') return null;
    const query = { userId: this.requireUser(), Fields: 'Trickplay,MediaSources' };
    const item = asRecord(await this.call('GET', `/Items/${segment(itemId)}`, { query }));
    return trickplayFor(item.Trickplay, mediaSourceId);
  }

  trickplaySheetUrl(itemId: string, width: number, sheet: number, mediaSourceId: string): string {
    return this.url(`/Videos/${segment(itemId)}/Trickplay/${width}/${sheet}.jpg`, { mediaSourceId });
  }

  bifUrl(itemId: string): string {
    return this.url(`/Videos/${segment(itemId)}/index.bif`, { width: BIF_WIDTH });
  }

  async stopEncoding(playSessionId: string | null): Promise<void> {
    if (!playSessionId) return;
    const query = { deviceId: this.identity.deviceId, playSessionId };
    await this.call('DELETE', '/Videos/ActiveEncodings', { query, timeoutMs: SHORT_TIMEOUT_MS });
  }

  async reportPlaying(report: PlaybackReport): Promise<void> {
    await this.call('POST', '/Sessions/Playing', { body: reportBody(report) });
  }

  async reportProgress(report: PlaybackReport): Promise<void> {
    const body = { ...reportBody(report), EventName: report.isPaused ? 'pause' : 'timeupdate' };
    await this.call('POST', '/Sessions/Playing/Progress', { body });
  }

  /**
   * With `keepPlayed`, sets the watched mark again. Depending on the position, the server may have removed it.
   */
  async reportStopped(report: PlaybackReport, { keepPlayed = false } = {}): Promise<void> {
    const send = () => this.call('POST', '/Sessions/Playing/Stopped', { body: reportBody(report), outlivesPage: true });
    try {
      await send().catch(send);
    } finally {
      // A failure is ignored. Usually the server still has the mark, which was already set during playback.
      if (keepPlayed) await this.setPlayed(report.itemId, true).catch(() => {});
    }
  }

  async setPlayed(itemId: string, played: boolean, at?: number): Promise<void> {
    const method = played ? 'POST' : 'DELETE';
    const date = played && at && Number.isFinite(at) ? isoTime(at) : undefined;
    if (this.flavor === 'jellyfin') {
      const query = { userId: this.requireUser(), datePlayed: date };
      await this.call(method, `/UserPlayedItems/${segment(itemId)}`, { query });
    } else {
      const query = { DatePlayed: date?.replace(/\D/g, '').slice(0, 14) };
      await this.call(method, this.userPath(`/PlayedItems/${segment(itemId)}`), { query });
    }
  }
}
