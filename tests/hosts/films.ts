import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { promisify } from 'node:util';
import { findProgram } from '../../server/findProgram.mjs';

const run = promisify(execFile);

/** Duration of every film in seconds. */
export const FILM_S = 20;
/** Frequency of each language's audio track in Hz. */
export const PITCH_HZ = { eng: 440, ger: 880 };

/** Draws the time in quarter seconds, as a binary number of eight black or white squares, lowest bit first. */
const CLOCK = Array.from(
  { length: 8 },
  (_, bit) => `drawbox=x=${bit * 20}:y=0:w=20:h=20:color=white:t=fill:enable='mod(floor(t*4/${2 ** bit}),2)'`,
);
export const CLOCK_FILTER = ['drawbox=x=0:y=0:w=160:h=20:color=black:t=fill', ...CLOCK].join(',');

const CUES = `WEBVTT

00:02.000 --> 00:04.000
Two

00:12.000 --> 00:14.500 line:0
<i>Twelve</i>
<i>or <b>so</b></i>
`;
const STYLED = `[Script Info]
ScriptType: v4.00+
PlayResY: 360

[V4+ Styles]
Format: Name, Fontname, Fontsize, Alignment
Style: Default,Arial,20,2

[Events]
Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text
Dialogue: 0,0:00:03.00,0:00:05.00,Default,,0,0,0,,{\\i1}Three{\\i0}
Dialogue: 0,0:00:13.00,0:00:15.00,Default,,0,0,0,,Thirteen
`;
const CHAPTERS = `;FFMETADATA1
[CHAPTER]
TIMEBASE=1/1000
START=0
END=5000
title=Opening
[CHAPTER]
TIMEBASE=1/1000
START=5000
END=20000
title=Story
`;
const MASTER = `#EXTM3U
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",LANGUAGE="en",NAME="English",DEFAULT=YES,AUTOSELECT=YES,URI="eng.m3u8"
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",LANGUAGE="de",NAME="Deutsch",AUTOSELECT=YES,URI="ger.m3u8"
#EXT-X-MEDIA:TYPE=SUBTITLES,GROUP-ID="s",LANGUAGE="en",NAME="English",URI="cues.m3u8"
#EXT-X-STREAM-INF:BANDWIDTH=900000,CODECS="avc1.64000c,mp4a.40.2",RESOLUTION=320x180,AUDIO="a",SUBTITLES="s"
video.m3u8
`;
const CUES_LIST = `#EXTM3U
#EXT-X-TARGETDURATION:${FILM_S}
#EXT-X-PLAYLIST-TYPE:VOD
#EXTINF:${FILM_S},
hls.vtt
#EXT-X-ENDLIST
`;
/** Maps the cues' time 0 to 1.4 s, the first timestamp of the HLS segments. */
const HLS_CUES = CUES.replace('WEBVTT\n', 'WEBVTT\nX-TIMESTAMP-MAP=MPEGTS:126000,LOCAL:00:00:00.000\n');
const DASH_CUES = `<AdaptationSet contentType="text" mimeType="text/vtt" lang="en"><Role schemeIdUri="urn:mpeg:dash:role:2011" value="subtitle"/><Representation id="cues" bandwidth="100"><BaseURL>cues.vtt</BaseURL></Representation></AdaptationSet>`;
const TTML = `<tt xmlns="http://www.w3.org/ns/ttml" xmlns:tts="http://www.w3.org/ns/ttml#styling" xml:lang="en"><body><div>
<p begin="00:00:02.000" end="00:00:04.000">Two</p>
<p begin="00:00:12.000" end="00:00:14.500"><span tts:fontStyle="italic">Twelve</span><br/><span>or <span tts:fontWeight="bold">so</span></span></p>
</div></body></tt>`;

/** A bitmap subtitle: a white box of 64 x 32 at 128 x 100, from second 2 until after the film's end. */
function pictureSubtitle(): Buffer {
  const numbers = (...values: [value: number, bytes: number][]) =>
    Buffer.concat(values.map(([value, bytes]) => Buffer.from(value.toString(16).padStart(bytes * 2, '0'), 'hex')));
  const part = (second: number, kind: number, content: Buffer) =>
    Buffer.concat([Buffer.from('PG'), numbers([second * 90_000, 4], [0, 4], [kind, 1], [content.length, 2]), content]);
  const size = numbers([64, 2], [32, 2]);
  const place = numbers([128, 2], [100, 2]);
  const window = Buffer.concat([numbers([1, 1], [0, 1]), place, size]);
  const screen = numbers([320, 2], [180, 2], [0x10, 1]);
  const row = [0, 0xc0, 64, 1, 0, 0];
  const rows = Buffer.from(Array.from({ length: 32 }, () => row).flat());
  return Buffer.concat([
    part(1, 0x16, Buffer.concat([screen, numbers([1, 2], [0x80, 1], [0, 2], [1, 1], [0, 4]), place])),
    part(1, 0x17, window),
    part(1, 0x14, numbers([0, 2], [1, 1], [235, 1], [128, 1], [128, 1], [255, 1])),
    part(1, 0x15, Buffer.concat([numbers([0, 3], [0xc0, 1], [rows.length + 4, 3]), size, rows])),
    part(1, 0x80, Buffer.alloc(0)),
    part(2 * FILM_S, 0x16, Buffer.concat([screen, numbers([2, 2], [0, 4])])),
    part(2 * FILM_S, 0x17, window),
    part(2 * FILM_S, 0x80, Buffer.alloc(0)),
  ]);
}

const SOURCES = [
  ...['-f', 'lavfi', '-i', `testsrc2=s=320x180:r=24:d=${FILM_S}`],
  ...['-f', 'lavfi', '-i', `sine=${PITCH_HZ.eng}:d=${FILM_S}`, '-f', 'lavfi', '-i', `sine=${PITCH_HZ.ger}:d=${FILM_S}`],
];
const LANGUAGES = ['-metadata:s:a:0', 'language=eng', '-metadata:s:a:1', 'language=ger'];
const BOTH = ['-map', '0:v', '-map', '1:a', '-map', '2:a', ...LANGUAGES, '-vf', CLOCK_FILTER];
const SEGMENTS = ['-f', 'hls', '-hls_time', '4', '-hls_playlist_type', 'vod'];
const TEXTS = [CUES, STYLED, CHAPTERS, MASTER, CUES_LIST, HLS_CUES, DASH_CUES, TTML];

/** Makes films unless an earlier run left them in the system's temporary folder. */
export async function makeOnce(recipe: unknown[], make: (folder: string) => Promise<void>): Promise<string> {
  const hash = createHash('sha256').update(JSON.stringify(recipe)).digest('hex');
  const folder = join(tmpdir(), `kinzo-films-${hash.slice(0, 12)}`);
  if (existsSync(folder)) return folder;
  const unfinished = `${folder}-${process.pid}`;
  await mkdir(unfinished, { recursive: true });
  await make(unfinished);
  // Fails if another run has made the same films meanwhile.
  await rename(unfinished, folder).catch(() => rm(unfinished, { recursive: true, force: true }));
  return folder;
}

export const runFfmpeg = (folder: string, args: string[]) =>
  run(findProgram('ffmpeg')!, ['-hide_banner', '-loglevel', 'error', '-y', ...args], { cwd: folder });

export const makeFilms = () =>
  makeOnce([SOURCES, BOTH, SEGMENTS, TEXTS, String(pictureSubtitle), String(encode)], encode);

async function encode(folder: string): Promise<void> {
  const ffmpeg = (...args: string[]) => runFfmpeg(folder, args);
  const write = (name: string, content: string | Buffer) => writeFile(join(folder, name), content);
  await Promise.all([
    write('cues.vtt', CUES),
    write('hls.vtt', HLS_CUES),
    write('cues.ttml', TTML),
    write('styled.ass', STYLED),
    write('box.sup', pictureSubtitle()),
    write('chapters.txt', CHAPTERS),
    write('master.m3u8', MASTER),
    write('hevc.m3u8', MASTER.replace('avc1.64000c', 'hvc1.1.6.L60.90')),
    write('cues.m3u8', CUES_LIST),
  ]);
  const small = ['-c:v', 'libx264', '-preset', 'ultrafast', '-g', '48', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];
  await Promise.all([
    ffmpeg(...SOURCES, ...BOTH, ...small, '-movflags', '+faststart', 'film.mp4'),
    ffmpeg(
      ...[...SOURCES, '-i', 'box.sup', ...BOTH, '-map', '3:s', '-metadata:s:s:0', 'language=eng', '-c:s', 'copy'],
      ...[...small, '-g', '240', '-sc_threshold', '0', 'rareKeyFrames.mkv'],
    ),
    ffmpeg(
      ...SOURCES,
      ...BOTH,
      '-c:v',
      'libvpx',
      '-deadline',
      'realtime',
      '-cpu-used',
      '8',
      '-g',
      '48',
      '-b:v',
      '600k',
      '-c:a',
      'libopus',
      'film.webm',
    ),
    ffmpeg(
      ...SOURCES,
      ...BOTH,
      '-c:v',
      'libx265',
      '-preset',
      'ultrafast',
      '-x265-params',
      'log-level=none:keyint=48',
      '-c:a',
      'aac',
      '-tag:v',
      'hvc1',
      'hevc.mp4',
    ),
  ]);
  const film = ['-i', 'film.mp4'];
  await Promise.all([
    ffmpeg(
      ...[...film, '-i', 'cues.vtt', '-i', 'styled.ass', '-i', 'chapters.txt'],
      ...['-map', '0:v', '-map', '0:a', '-map', '1', '-map', '2', '-map_chapters', '3', ...LANGUAGES],
      ...['-metadata:s:s:0', 'language=eng', '-metadata:s:s:1', 'language=ger', '-metadata:s:s:1', 'title=Schilder'],
      ...['-disposition:s:1', 'forced', '-c:v', 'copy', '-c:s:0', 'srt', '-c:s:1', 'copy'],
      // Six channels, like most films.
      ...['-c:a', 'ac3', '-ac', '6', 'film.mkv'],
    ),
    ffmpeg(...film, '-map', '0:v', '-c', 'copy', ...SEGMENTS, 'video.m3u8'),
    ffmpeg(...film, '-map', '0:a:0', '-c', 'copy', ...SEGMENTS, 'eng.m3u8'),
    ffmpeg(...film, '-map', '0:a:1', '-c', 'copy', ...SEGMENTS, 'ger.m3u8'),
    ffmpeg(
      ...film,
      '-map',
      '0',
      '-c',
      'copy',
      '-f',
      'dash',
      '-seg_duration',
      '4',
      '-adaptation_sets',
      'id=0,streams=0 id=1,streams=1 id=2,streams=2',
      'film.mpd',
    ),
  ]);
  const manifest = await readFile(join(folder, 'film.mpd'), 'utf8');
  await write('film.mpd', manifest.replace('</Period>', `${DASH_CUES}</Period>`));
  const ttmlCues = DASH_CUES.replace('text/vtt', 'application/ttml+xml').replace('cues.vtt', 'cues.ttml');
  await write('ttml.mpd', manifest.replace('</Period>', `${ttmlCues}</Period>`));
}

const TYPES: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mkv': 'video/x-matroska',
  '.m3u8': 'application/vnd.apple.mpegurl',
  '.mpd': 'application/dash+xml',
  '.vtt': 'text/vtt',
  '.ttml': 'application/ttml+xml',
  '.ts': 'video/mp2t',
};

interface SendOptions {
  startAt?: number;
  stopAt?: number;
  endless?: boolean;
  whole?: boolean;
  shy?: boolean;
  cut?: boolean;
}

/**
 * Sends a film. `stopAt`: stops sending after that byte, but keeps the connection open. `whole`: ignores range
 * requests. `endless`: also omits the content length. `shy`: supports ranges, but hides this in a response to a request
 * for the entire film. `cut`: omits the content length and ends halfway.
 */
export async function sendFilm(
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
  {
    startAt = 0,
    stopAt = Number.POSITIVE_INFINITY,
    cut = false,
    endless = cut,
    shy = false,
    whole = endless,
  }: SendOptions = {},
): Promise<void> {
  const { size } = await stat(path).catch(() => ({ size: -1 }));
  if (size === -1) return void response.writeHead(404).end();
  const { range } = request.headers;
  const isWhole = whole || (shy && (range === undefined || range === 'bytes=0-'));
  const [, from, to] = /bytes=(\d+)-(\d*)/.exec(isWhole ? '' : (range ?? '')) ?? [];
  const start = Number(from ?? startAt);
  const end = to ? Number(to) : size - 1;
  if (start >= size) return void response.writeHead(416, { 'content-range': `bytes */${size}` }).end();
  response.writeHead(from === undefined ? 200 : 206, {
    'content-type': TYPES[extname(path)] ?? 'application/octet-stream',
    ...(isWhole ? {} : { 'accept-ranges': 'bytes' }),
    ...(endless ? {} : { 'content-length': end - start + 1 }),
    ...(from === undefined ? {} : { 'content-range': `bytes ${start}-${end}/${size}` }),
  });
  if (start > stopAt) return;
  const silent = end > stopAt;
  createReadStream(path, { start, end: Math.min(end, stopAt, cut ? size / 2 : size) }).pipe(response, { end: !silent });
}

export interface HostedFilms {
  address: string;
  folder: string;
}

/** Serves the films of a folder. The first path segment selects how the host behaves. */
export async function hostFilms(folder: string, use: (films: HostedFilms) => Promise<void>): Promise<void> {
  let requests = 0;
  let isTaken = false;
  const server = createServer((request, response) => {
    requests += 1;
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://x');
    const [, way = '', name = searchParams.get('file') ?? ''] = pathname.split('/');
    const path = join(folder, name);
    if (way === 'status')
      response.writeHead(Number(name), { 'content-type': 'text/plain', 'retry-after': '7' }).end('No');
    else if (way === 'locked' && request.headers['x-key'] !== 'open') response.writeHead(401).end();
    else if (way === 'textless' && name.startsWith('cues')) response.writeHead(404).end();
    // Everything has the same path, as behind some add-ons' proxies, and one segment is missing.
    else if (way === 'proxy' && name.endsWith('.m3u8'))
      readFile(path, 'utf8').then((text) => response.end(text.replace(/\w+\.(m3u8|ts|vtt)/g, '?file=$&')));
    else if (way === 'proxy' && name === 'video1.ts') response.writeHead(404).end();
    else if (way === 'silent') sendFilm(path, request, response, { stopAt: 150_000 });
    else if (way === 'mute') sendFilm(path, request, response, { stopAt: -1 });
    else if (way === 'endless') sendFilm(path, request, response, { endless: true });
    // Simulates a live stream: each request starts a little further into the film, and the data always stops at the
    // same byte.
    else if (way === 'live')
      sendFilm(path, request, response, { endless: true, startAt: (requests % 8) * 18_800, stopAt: 400_000 });
    else if (way === 'cut') sendFilm(path, request, response, { cut: true });
    else if (way === 'whole') sendFilm(path, request, response, { whole: true });
    else if (way === 'shy') sendFilm(path, request, response, { shy: true });
    else if (way === 'single' && isTaken) response.writeHead(503).end();
    else {
      isTaken = true;
      response.on('close', () => {
        isTaken = false;
      });
      sendFilm(path, request, response);
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  await use({ address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, folder });
  server.closeAllConnections();
  server.close();
}
