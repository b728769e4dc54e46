import type { AddonStream } from '#/addons/addonTypes';
import { detectStreamType, type VideoType } from '#/addons/streams/streamType';
import type { ProfileSettings, VideoPlayerEngine } from '#/core/settings/profileSettings';
import { decoderCapabilities } from './decoderCapabilities';
import { describeAndroidEngineRouting } from './engineRouting';
import { type HeaderMap, normalizeStreamHeaders, normalizeStreamResponseHeaders } from './streamHeaders';
import { isPlayableInternally } from './streamKinds';

export type EngineName = 'exo' | 'mpv';

export interface StreamLink {
  url: string;
  headers: HeaderMap;
}

export interface PrimaryStream extends StreamLink {
  responseHeaders: HeaderMap;
  videoType: VideoType;
  infoHash?: string;
  fileIdx?: number;
  addonId?: string;
}

/** A stream and the engine that opens it. Every source has its own session. */
export interface PlayerSession {
  primary: PrimaryStream;
  preferredEngine: EngineName;
  engineMode: VideoPlayerEngine;
  allowMpvFallback: boolean;
}

export interface PlayerSourceParams {
  uri: string;
  headers?: HeaderMap;
  responseHeaders?: HeaderMap;
  videoType?: VideoType;
  infoHash?: string;
  fileIdx?: number;
  releaseTitle?: string;
  addonId?: string;
  preferredEngine?: EngineName;
}

type EngineSetting = Pick<ProfileSettings, 'videoPlayerEngine'>;

const modeOf = ({ videoPlayerEngine }: EngineSetting) => ({
  engineMode: videoPlayerEngine,
  allowMpvFallback: videoPlayerEngine === 'auto',
});

function firstEngine(stream: AddonStream, { videoPlayerEngine }: EngineSetting): EngineName {
  if (videoPlayerEngine !== 'auto') return videoPlayerEngine;
  return describeAndroidEngineRouting(stream, decoderCapabilities()).preferMpv ? 'mpv' : 'exo';
}

/** Null for streams that the player can't open: torrents, external links and unknown URLs. */
export function resolvePlayerSession(stream: AddonStream, settings: EngineSetting): PlayerSession | null {
  const { url, behaviorHints, infoHash, fileIdx, addonId } = stream;
  if (!url || !isPlayableInternally(stream)) return null;
  return {
    primary: {
      url,
      headers: normalizeStreamHeaders(behaviorHints),
      responseHeaders: normalizeStreamResponseHeaders(behaviorHints),
      videoType: detectStreamType(url),
      infoHash,
      fileIdx,
      addonId,
    },
    preferredEngine: firstEngine(stream, settings),
    ...modeOf(settings),
  };
}

/** Detects the video type and engine if `source` has none. Unlike `resolvePlayerSession`, accepts any URL. */
export function buildPlayerSession(
  source: PlayerSourceParams,
  settings: EngineSetting,
  fallbackTitle?: string,
): PlayerSession {
  const { uri: url, headers = {}, responseHeaders = {}, infoHash, fileIdx, addonId } = source;
  const resolved = resolvePlayerSession(
    {
      url,
      name: source.releaseTitle ?? fallbackTitle,
      behaviorHints: { proxyHeaders: { request: headers, response: responseHeaders } },
      addonId: addonId ?? '',
    },
    settings,
  );
  return {
    primary: {
      ...(resolved?.primary ?? { url, headers, responseHeaders, addonId }),
      videoType: source.videoType ?? detectStreamType(url),
      infoHash,
      fileIdx,
    },
    preferredEngine:
      source.preferredEngine ?? resolved?.preferredEngine ?? (settings.videoPlayerEngine === 'mpv' ? 'mpv' : 'exo'),
    ...modeOf(settings),
  };
}

/** Two sessions with the same key play the same source. */
export const playbackSourceKey = ({ url, infoHash, fileIdx }: PrimaryStream): string =>
  `${url}|${infoHash ?? ''}|${fileIdx ?? ''}`;
