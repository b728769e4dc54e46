import type { AddonStream } from '#/addons/addonTypes';
import { detectStreamType } from '#/addons/streams/streamType';

type StreamSourceClass = 'local' | 'http' | 'magnet' | 'external' | 'unknown';

/** The type for the video view: undefined for a plain file. */
export const getVideoContentType = (url: string, type = detectStreamType(url)): 'hls' | 'dash' | undefined =>
  type === 'hls' || type === 'dash' ? type : undefined;

export function classifyStreamSource({ url, infoHash, externalUrl, ytId }: AddonStream): StreamSourceClass {
  if (url?.startsWith('file://')) return 'local';
  if (/^https?:\/\//i.test(url ?? '')) return 'http';
  if (infoHash) return 'magnet';
  if (externalUrl || ytId) return 'external';
  return url?.startsWith('magnet:') ? 'magnet' : 'unknown';
}

export const isPlayableInternally = (stream: AddonStream): boolean =>
  ['http', 'local'].includes(classifyStreamSource(stream));
