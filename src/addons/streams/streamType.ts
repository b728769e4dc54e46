export type VideoType = 'hls' | 'dash' | 'progressive';

const HLS_MARKS = ['.m3u8', '/hls/', 'format=m3u8', 'mime=application/x-mpegurl'];
const DASH_MARKS = ['.mpd', '/dash/', 'format=mpd', 'mime=application/dash'];

export function detectStreamType(url: string): VideoType {
  const text = url.toLowerCase();
  if (HLS_MARKS.some((mark) => text.includes(mark))) return 'hls';
  return DASH_MARKS.some((mark) => text.includes(mark)) ? 'dash' : 'progressive';
}
