// How ffmpeg and ffprobe get at a film.
import type { Film } from './film';
import type { FilmContents } from './wire';

/** Formats that hold their media themselves. Others name further addresses, which ffmpeg would open. */
const MEDIA_FORMATS = [
  'mov,matroska,mpegts,mpeg,avi,asf,flv,live_flv,ogg,rm,nut,mxf,wtv,dv,ivf',
  'h264,hevc,m4v,mpegvideo,vc1,obu,mp3,aac,loas,ac3,eac3,dts,truehd,flac,wav,aiff,caf,webvtt',
].join(',');

export interface InputKind {
  isPlaylist: boolean;
  hasOddNames?: boolean | undefined;
}

/**
 * ffmpeg may take for a playlist only what comes from a playlist's path, where the companion has written it.
 * "crypto" and "data" open the encrypted segments of some playlists.
 */
export function inputArguments(film: Film, { isPlaylist, hasOddNames }: InputKind, playlistStart = 0): string[] {
  return [
    ...['-protocol_whitelist', 'http,tcp,crypto,data'],
    ...['-format_whitelist', isPlaylist ? `${MEDIA_FORMATS},hls,dash` : MEDIA_FORMATS],
    ...(hasOddNames ? ['-extension_picky', '0'] : []),
    ...['-i', film.programAddress(isPlaylist ? playlistStart : undefined)],
  ];
}

export interface TimedInput {
  arguments: string[];
  /** The film's time at which ffmpeg's clock shows zero, in seconds. */
  zero: number;
}

/** Reads a film from about `from` seconds on: from a key frame before it where the file has an index. */
export function inputFrom(film: Film, contents: FilmContents, from: number): TimedInput {
  const quiet = ['-hide_banner', '-nostdin', '-loglevel', 'error'];
  const kind = { isPlaylist: /^(hls|dash)$/.test(contents.container), hasOddNames: contents.hasOddNames };
  if (contents.container === 'hls' || contents.isLive) {
    // ffmpeg's own seek in HLS misses the segment's key frame or loses its place, so it gets a shortened playlist.
    // It then counts on by itself, across breaks in the segments' clock. Any offset has it count from the earliest
    // of all streams, as `firstSegmentAt` does, and not from the earliest of those that it plays.
    const clock = ['-itsoffset', '0.001', '-dts_delta_threshold', contents.isLive ? '10' : '30'];
    const start = Math.floor(from * 1000) / 1000;
    return {
      arguments: [...quiet, ...clock, ...inputArguments(film, kind, start)],
      zero: film.playlists.firstSegmentAt(start),
    };
  }
  const seek = from > 0 ? ['-noaccurate_seek', '-ss', from.toFixed(3)] : [];
  return { arguments: [...quiet, '-copyts', '-start_at_zero', ...seek, ...inputArguments(film, kind)], zero: 0 };
}
