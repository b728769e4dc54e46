import type { AddonStream } from '#/addons/addonTypes';
import { detectStreamType } from '#/addons/streams/streamType';
import type { DecoderCapabilities } from './decoderCapabilities';
import { isPlayableInternally } from './streamKinds';

const PREFERS_MPV = {
  'non-http-source': true,
  'unsupported-video-codec': true,
  'undecodable-audio': true,
  'exo-capable': false,
  'dv-p7-convert': false,
  'dv-profile-7': true,
  'dv-with-undecodable-audio': true,
  'dv-native-on-exo': false,
} as const;

interface EngineRouting {
  preferMpv: boolean;
  reason: keyof typeof PREFERS_MPV;
}

const VC1 = /\bVC[ ._-]?1\b/i;
const H264 = /\b(?:H[ ._-]?264|X264|AVC)\b/i;
const TEN_BIT = /\b(?:HI10P?|10[ ._-]?BIT)\b/i;
const DOLBY_VISION = /dolby vision|dovi|\bDV\b/i;
const PROFILE_7 = /dvh[e1]\.07|\b(?:profile[ ._-]?7|DV[ ._-]?P?7|FEL|dual[ ._-]?layer)\b/i;
const TRUEHD = /\b(?:TRUEHD|MLP)\b/i;
const DTS_HD = /\bDTS[ ._-]?(?:HD|X)\b/i;

function routingReason(stream: AddonStream, device: DecoderCapabilities): EngineRouting['reason'] {
  if (!isPlayableInternally(stream)) return 'non-http-source';
  const text = [stream.name, stream.title, stream.description, stream.behaviorHints?.filename]
    .filter(Boolean)
    .join(' ');
  if (VC1.test(text) || (H264.test(text) && TEN_BIT.test(text))) return 'unsupported-video-codec';
  const lacksDecoder = TRUEHD.test(text) ? !device.truehd : DTS_HD.test(text) && !device.dtsHd;
  // Adaptive streams don't count, since they may have another audio track that the device can decode.
  const isUndecodable = lacksDecoder && detectStreamType(stream.url ?? '') === 'progressive';
  if (!DOLBY_VISION.test(text)) return isUndecodable ? 'undecodable-audio' : 'exo-capable';
  if (PROFILE_7.test(text)) return device.canConvertP7 ? 'dv-p7-convert' : 'dv-profile-7';
  return isUndecodable ? 'dv-with-undecodable-audio' : 'dv-native-on-exo';
}

/** Chooses the engine, "exo" or "mpv", by the release's title. After a failure, the other one may take over. */
export function describeAndroidEngineRouting(stream: AddonStream, device: DecoderCapabilities): EngineRouting {
  const reason = routingReason(stream, device);
  return { preferMpv: PREFERS_MPV[reason], reason };
}
