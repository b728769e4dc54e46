import { HttpFailure, openHttp } from '#/platform/http';
import { fetchCompanion } from '#/platform/launch';
import type { DiscoveryReply } from '../../../device/discovery/discovery';
import { handoffKeys, type SealedText } from './handoffKeys';

export interface VideoDecoderInfo {
  mime: string;
  hardware: boolean;
  maxWidth: number;
  maxHeight: number;
  /** Whether 10-bit HEVC is supported. */
  main10: boolean;
}

/**
 * Finds media servers on the network, and explains failed requests to them. Also lists the browser's video decoders,
 * and encrypts sign-ins that are passed to another device.
 */
export interface ServerDiscovery {
  /** The servers' replies, in order of arrival. */
  discover(probes: { flavor: string; message: string }[], port: number, timeMs: number): Promise<{ text: string }[]>;
  /** Why a request to `address` fails: a refused certificate or a redirect. null for anything else. */
  probe(address: string): Promise<{ kind: 'tls' } | { kind: 'redirect'; location: string } | null>;
  decoders(): Promise<VideoDecoderInfo[]>;
  handoffNewKey(): Promise<{ keyId: string; publicKey: string }>;
  handoffSeal(requesterPublicKey: string, requestId: string, text: string): Promise<SealedText>;
  handoffOpen(
    keyId: string,
    approverPublicKey: string,
    requestId: string,
    iv: string,
    ciphertext: string,
  ): Promise<string>;
  handoffForget(keyId: string): Promise<void>;
}

const PROBE_MS = 5000;

const HEVC_MAIN_10 = 'video/mp4; codecs="hvc1.2.4.L153.B0"';
const CODECS: [mime: string, contentType: string][] = [
  ['video/avc', 'video/mp4; codecs="avc1.640033"'],
  ['video/hevc', 'video/mp4; codecs="hvc1.1.6.L153.B0"'],
  ['video/x-vnd.on2.vp9', 'video/webm; codecs="vp09.00.51.08"'],
  ['video/av01', 'video/mp4; codecs="av01.0.13M.08"'],
  ['video/mp4v-es', 'video/mp4; codecs="mp4v.20.9"'],
  ['video/mpeg2', 'video/mp4; codecs="mp4v.61"'],
  ['video/x-vnd.on2.vp8', 'video/webm; codecs="vp8"'],
  ['video/dolby-vision', 'video/mp4; codecs="dvh1.08.07"'],
];

/**
 * Browsers don't tell the largest size that they can play, only whether they can play a given one. So these sizes are
 * tried in turn. Each is a little larger than the usual 8K, 4K and so on, for films with an unusual aspect ratio.
 */
const SIZES = [
  [8192, 4352],
  [4096, 2304],
  [2048, 1152],
  [1280, 720],
] as const;

async function tryDecoder(contentType: string, [width, height]: readonly [number, number]) {
  const video = { contentType, width, height, framerate: 24, bitrate: width * height * 3 };
  const { supported, smooth, powerEfficient } = await navigator.mediaCapabilities.decodingInfo({ type: 'file', video });
  return { width, height, supported, smooth, powerEfficient };
}

async function findDecoder([mime, contentType]: [string, string]): Promise<VideoDecoderInfo[]> {
  // Avoids the warning that browsers log for every size of an unknown format.
  if (!document.createElement('video').canPlayType(contentType)) return [];
  const tried = (await Promise.all(SIZES.map((size) => tryDecoder(contentType, size)))).filter((one) => one.supported);
  const best = tried.find((one) => one.smooth) ?? tried.at(-1);
  if (!best) return [];
  const main10 = mime === 'video/hevc' && (await tryDecoder(HEVC_MAIN_10, [best.width, best.height])).supported;
  return [{ mime, hardware: best.powerEfficient, maxWidth: best.width, maxHeight: best.height, main10 }];
}

export const serverDiscovery: ServerDiscovery = {
  async discover(probes, port, timeMs) {
    const { response, done } = await fetchCompanion('/discovery', { body: JSON.stringify({ probes, port, timeMs }) });
    return (await response.json().finally(done)) as DiscoveryReply[];
  },

  async probe(address) {
    try {
      const { status, headers, close } = await openHttp({ url: address, redirect: 'manual', timeoutMs: PROBE_MS });
      close();
      const { location } = headers;
      return status >= 300 && status < 400 && location ? { kind: 'redirect', location } : null;
    } catch (error) {
      // EPROTO means that the host doesn't use TLS at all, so there is no certificate to refuse.
      const isRefused = error instanceof HttpFailure && error.reason === 'tls' && !/EPROTO/.test(error.message);
      return isRefused ? { kind: 'tls' } : null;
    }
  },

  decoders: async () => (await Promise.all(CODECS.map(findDecoder))).flat(),
  ...handoffKeys,
};
