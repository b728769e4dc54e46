import { readFile, stat, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { CLOCK_FILTER, makeOnce, PITCH_HZ, runFfmpeg } from './films';

// Films with unusual properties: distant key frames, odd audio, sizes or timestamps.

export const ODD_FILM_S = 60;

const H264 = '-c:v libx264 -preset ultrafast -bf 2 -crf 34 -threads 2';
const HLS = '-f hls -hls_time 10 -hls_playlist_type vod';
const BASE = '-i base.mp4';
const TWO_SOUNDS = `${BASE} -f lavfi -i sine=${PITCH_HZ.ger}:d=${ODD_FILM_S} -map 0 -map 1 -c:v copy`;

/** The ffmpeg arguments for each film. A recipe can use the films before it as input. */
const RECIPES: Record<string, string> = {
  'base.mp4': `-f lavfi -i testsrc2=s=320x180:r=12:d=${ODD_FILM_S} -f lavfi -i sine=${PITCH_HZ.eng}:d=${ODD_FILM_S} -vf ${CLOCK_FILTER} ${H264} -g 120 -sc_threshold 0 -pix_fmt yuv420p -c:a aac -aac_coder fast -movflags +faststart`,
  'hevc.mkv': `${BASE} -c:v libx265 -preset ultrafast -x265-params log-level=none:pools=2:keyint=120:scenecut=0 -c:a copy`,
  'ac3-default.mp4': `${BASE} -map 0 -map 0:a -c copy -c:a:0 ac3 -disposition:a:0 default -disposition:a:1 0`,
  'second-default.mp4': `${TWO_SOUNDS} -c:a aac -aac_coder fast -disposition:a:0 0 -disposition:a:1 default`,
  'pcm.mov': `${BASE} -c:v copy -c:a pcm_s32be -ar 16000`,
  'dts.m3u8': `${BASE} -c:v copy -c:a dca -strict -2 ${HLS}`,
  'ac3.m3u8': `${BASE} -c:v copy -c:a ac3 ${HLS}`,
  'hevc.m3u8': `-i hevc.mkv -c copy ${HLS}`,
  'fmp4.m3u8': `${BASE} -c copy ${HLS} -hls_segment_type fmp4`,
  'cut-anywhere.m3u8': `${BASE} -c:v copy -c:a eac3 ${HLS} -hls_time 3 -hls_flags split_by_time+single_file`,
  'locked.m3u8': `${BASE} -c copy ${HLS} -hls_key_info_file key.txt`,
  'first-half.m3u8': `${BASE} -t 29.9 -c copy ${HLS}`,
  'second-half.m3u8': `-ss 30 ${BASE} -c copy -output_ts_offset 900 ${HLS}`,
  'open-gop.mkv': `${BASE} ${H264} -x264-params open-gop=1:keyint=60:b-adapt=0:bframes=3 -c:a ac3 -ac 6`,
  'h264.ts': `${BASE} -c copy`,
  'two-sounds.ts': '-i second-default.mp4 -map 0 -c copy',
  'intra-refresh.ts': `${BASE} ${H264} -x264-params intra-refresh=1:keyint=24 -c:a copy`,
  'intra-refresh.m3u8': `-i intra-refresh.ts -c copy ${HLS}`,
  'hevc.ts': '-i hevc.mkv -c copy',
  'offset.mkv': `${BASE} -c copy -output_ts_offset 600`,
  'offset.mp4': `${BASE} -c copy -output_ts_offset 600`,
  // Large enough for ffmpeg to seek with a range request instead of reading on.
  'large.mp4': `${BASE} -vf noise=alls=40:allf=t,${CLOCK_FILTER} ${H264} -crf 12 -g 120 -c:a copy -movflags +faststart`,
  'index-last.mp4': `${BASE} -c copy`,
  'odd-height.mp4': `${BASE} -vf scale=320:181 -c:v mpeg4 -q:v 8 -c:a copy`,
  'no-duration.mkv': `${BASE} -c:v copy -c:a ac3 -live 1`,
  'late-sound.mkv': `${BASE} -itsoffset 15 ${BASE} -map 0:v -map 1:a -c copy -t ${ODD_FILM_S}`,
  'late-sound.m3u8': `${BASE} -itsoffset 2 ${BASE} -map 0:v -map 1:a -c copy ${HLS}`,
  'late-picture.ts': `${BASE} -itsoffset 7 ${BASE} -map 0:a -map 1:v -c copy`,
  'sound.m4a': `${BASE} -vn -c copy`,
  'short-sound.mkv': `${BASE} -t 25 ${BASE} -map 0:v -map 1:a -c copy`,
  'mpeg2.m3u8': `${BASE} -r 25 -c:v mpeg2video -q:v 8 -c:a copy ${HLS}`,
  'listed.mpd': `${BASE} -c copy -f dash -single_file 1 -seg_duration 10`,
  'sound-gap.mkv': `${BASE} -c:v copy -af aselect=not(between(t\\,30\\,40)) -c:a aac -aac_coder fast`,
  'cut-short.mkv': `${BASE} -c copy`,
  'converted.m3u8': `${BASE} -t 10.5 ${H264} -sc_threshold 0 -force_key_frames expr:gte(t,n_forced*5.04) -c:a copy ${HLS} -hls_time 4.9`,
};

async function encode(folder: string): Promise<void> {
  const path = (name: string) => join(folder, name);
  await writeFile(path('key.bin'), '0123456789abcdef');
  await writeFile(path('key.txt'), 'key.bin\nkey.bin\n');
  for (const [name, recipe] of Object.entries(RECIPES)) await runFfmpeg(folder, [...recipe.split(' '), name]);

  await truncate(path('cut-short.mkv'), (await stat(path('cut-short.mkv'))).size >> 1);
  await writeFile(
    path('unnamed-sound.m3u8'),
    '#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1,CODECS="avc1.4d400c"\nac3.m3u8\n',
  );
  // A media server states the lengths before it converts the film, so the last segment may begin after the stated end.
  const lengths = [5.04, 5.04, 0.003].map((length, index) => `#EXTINF:${length},\nconverted${index}.ts\n`).join('');
  await writeFile(path('converted.m3u8'), `#EXTM3U\n#EXT-X-TARGETDURATION:5\n${lengths}#EXT-X-ENDLIST\n`);
  const [first = '', second = ''] = await Promise.all(
    ['first', 'second'].map((half) => readFile(path(`${half}-half.m3u8`), 'utf8')),
  );
  const rest = `#EXT-X-DISCONTINUITY\n${second.slice(second.indexOf('#EXTINF'))}`;
  await writeFile(path('two-clocks.m3u8'), first.replace('#EXT-X-ENDLIST\n', rest));
}

export const makeOddFilms = () => makeOnce([RECIPES, String(encode)], encode);
