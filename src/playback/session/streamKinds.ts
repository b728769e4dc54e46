import type { AddonStream } from '#/addons/addonTypes';

export type VideoType = 'hls' | 'dash' | 'progressive';
type StreamSourceClass = 'local' | 'http' | 'magnet' | 'external' | 'unknown';

const HLS_MARKS = ['.m3u8', '/hls/', 'format=m3u8', 'mime=application/x-mpegurl'];
const DASH_MARKS = ['.mpd', '/dash/', 'format=mpd', 'mime=application/dash'];

export function detectStreamType(url: string): VideoType {
  const text = url.toLowerCase();
  if (HLS_MARKS.some((mark) => text.includes(mark))) return 'hls';
  return DASH_MARKS.some((mark) => text.includes(mark)) ? 'dash' : 'progressive';
}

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
