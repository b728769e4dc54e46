// Input arguments for ffmpeg and ffprobe.
import type { Film } from './film';
import type { FilmContents } from './wire';

/** Formats that contain their media. Others refer to further URLs, which ffmpeg would open. */
const MEDIA_FORMATS = [
  'mov,matroska,mpegts,mpeg,avi,asf,flv,live_flv,ogg,rm,nut,mxf,wtv,dv,ivf',
  'h264,hevc,m4v,mpegvideo,vc1,obu,mp3,aac,loas,ac3,eac3,dts,truehd,flac,wav,aiff,caf,webvtt',
].join(',');

/**
 * How much ffmpeg analyzes to recognize the format, in bytes, and its tracks, in microseconds. By default, these are the
 * first 5 to 8 seconds, which take as long to arrive from a live channel.
 */
const BRIEF_ANALYSIS = ['-formatprobesize', '16384', '-analyzeduration', '2500000'];

export interface InputKind {
  isPlaylist: boolean;
  hasOddNames?: boolean;
}

/**
 * Allows playlists only with `isPlaylist`, since the companion then rewrites their URLs before ffmpeg opens them.
 * "crypto" and "data" open the encrypted segments of some playlists.
 */
export function inputArguments(film: Film, { isPlaylist, hasOddNames }: InputKind, playlistStart = 0): string[] {
  return [
    ...['-protocol_whitelist', 'http,tcp,crypto,data'],
    ...['-format_whitelist', isPlaylist ? `${MEDIA_FORMATS},hls,dash` : MEDIA_FORMATS],
    ...(hasOddNames ? ['-extension_picky', '0'] : []),
    ...(film.isAnalyzedBriefly && !isPlaylist ? BRIEF_ANALYSIS : []),
    ...['-i', film.programAddress(isPlaylist ? playlistStart : undefined)],
  ];
}

export interface TimedInput {
  arguments: string[];
  /** Position in the film, in seconds, at which ffmpeg's timestamps are zero. */
  zero: number;
}

/** Starts reading about `from` seconds into the film: at the key frame before it, if the file has an index. */
export function inputFrom(film: Film, contents: FilmContents, from: number): TimedInput {
  const quiet = ['-hide_banner', '-nostdin', '-loglevel', 'error'];
  const kind = { isPlaylist: /^(hls|dash)$/.test(contents.container), hasOddNames: contents.hasOddNames };
  if (contents.container === 'hls' || contents.isLive) {
    // ffmpeg's own seek in HLS is unreliable, so ffmpeg gets a playlist that begins at `start`. `-dts_delta_threshold`
    // lets ffmpeg continue across timestamp jumps between segments. `-itsoffset`, with any value, makes timestamps
    // start with the earliest of all streams, not just of the selected ones: `firstSegmentAt` relies on that.
    const clock = ['-itsoffset', '0.001', '-dts_delta_threshold', contents.isLive ? '10' : '30'];
    const start = Math.floor(from * 1000) / 1000;
    return {
      arguments: [...quiet, ...clock, ...inputArguments(film, kind, start)],
      zero: film.playlists.firstSegmentAt(start),
    };
  }
  const seek = from > 0 ? ['-noaccurate_seek', '-ss', from.toFixed(3)] : [];
  // After a lost connection, ffmpeg would output the truncated last frame of an MP4, which browsers can't decode. For an
  // MPEG-TS, the option would also drop intact frames.
  const dropTruncated = contents.container.includes('mp4') ? ['-fflags', '+discardcorrupt'] : [];
  const timing = ['-copyts', '-start_at_zero', ...dropTruncated, ...seek];
  return { arguments: [...quiet, ...timing, ...inputArguments(film, kind)], zero: 0 };
}
