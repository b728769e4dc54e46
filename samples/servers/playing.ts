import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  DeviceProfile,
  MediaSourceInfo,
  MediaStream,
  PlaybackInfoDto,
  PlaybackInfoResponse,
  PlaybackProgressInfo,
} from '@jellyfin/sdk/lib/generated-client/models';
import { type Context, Hono } from 'hono';
import type { FilmStore, Format } from '../films/filmStore';
import { keepAliveDuring } from '../films/keepAliveDuring';
import { sendFile } from '../ranges';
import { toSrt } from '../subtitles/formats';
import { type Language, narration } from '../subtitles/narration';
import { type Item, TICKS_PER_SECOND } from './catalog';
import { filmOf, mediaSourceOf, secondsOf, userDataOf } from './itemResponses';
import { bifFile, PREVIEW, trickplaySheets } from './previews';
import { bodyOf, identityOf, queryOf, refuse, requireItem, requireSession } from './request';
import type { ServerState } from './state';

const PLAYLIST = { 'content-type': 'application/vnd.apple.mpegurl' };
/** As fractions of the duration. Below `BEGUN` no position is stored, and above `PLAYED` the film counts as played. */
const BEGUN = 0.05;
const PLAYED = 0.9;

export const untilClosed = ({ req }: Context) =>
  new Promise<Response>((resolve) => req.raw.signal.addEventListener('abort', () => resolve(new Response())));

function playsDirectly(profile: DeviceProfile | undefined, container: string): boolean {
  const allows = (list: string | null | undefined, value: string) => !list || list.split(',').includes(value);
  return (profile?.DirectPlayProfiles ?? [{ Type: 'Video' }]).some(
    ({ Type, Container, VideoCodec, AudioCodec }) =>
      Type === 'Video' && allows(Container, container) && allows(VideoCodec, 'h264') && allows(AudioCodec, 'aac'),
  );
}

/** How the player can play the item: directly or transcoded. The URLs contain the token, as with the real servers. */
function offerFor(server: ServerState, item: Item, asked: PlaybackInfoDto, token: string, playSessionId: string) {
  const source = mediaSourceOf(server, item);
  const { canPlayDirectly, conversion } = server.switches;
  const key = `${server.flavor === 'emby' ? 'api_key' : 'ApiKey'}=${token}`;
  const isDirect =
    canPlayDirectly && asked.EnableDirectPlay !== false && playsDirectly(asked.DeviceProfile, source.Container ?? '');
  // The servers ignore track indexes without a `MediaSourceId`.
  const chosen = asked.MediaSourceId === source.Id ? asked : {};
  const audio = chosen.AudioStreamIndex ?? source.DefaultAudioStreamIndex;
  const delivery = ({ Type, IsExternal, Index }: MediaStream): MediaStream => {
    if (Type !== 'Subtitle') return {};
    if (isDirect && !IsExternal) return { DeliveryMethod: 'Embed' };
    const DeliveryUrl = `/Videos/${item.id}/${source.Id}/Subtitles/${Index}/0/Stream.srt?${key}`;
    return { DeliveryMethod: 'External', DeliveryUrl };
  };
  const offer: MediaSourceInfo = {
    ...source,
    SupportsDirectPlay: isDirect,
    SupportsDirectStream: isDirect,
    SupportsTranscoding: conversion !== 'none',
    DefaultAudioStreamIndex: audio,
    DefaultSubtitleStreamIndex: chosen.SubtitleStreamIndex ?? source.DefaultSubtitleStreamIndex,
    MediaStreams: source.MediaStreams?.map((stream) => ({ ...stream, ...delivery(stream) })),
  };
  if (isDirect || conversion === 'none') return offer;
  const subtitle = offer.DefaultSubtitleStreamIndex ?? -1;
  const burnedIn = subtitle >= 0 ? `&SubtitleStreamIndex=${subtitle}&SubtitleMethod=Encode` : '';
  const tracks = `AudioStreamIndex=${audio}${burnedIn}`;
  const query = `MediaSourceId=${source.Id}&${tracks}&PlaySessionId=${playSessionId}&${key}`;
  const TranscodingUrl = `${server.flavor === 'emby' ? '/emby' : ''}/videos/${item.id}/master.m3u8?${query}`;
  return { ...offer, TranscodingUrl, TranscodingSubProtocol: 'hls', TranscodingContainer: 'ts' } as const;
}

/** When a title was marked as watched. Emby accepts this time only as fourteen digits, Jellyfin only as an ISO time. */
function markTime(server: ServerState, text: string | undefined): number {
  if (!text) return Date.now();
  const digits = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)$/;
  if (digits.test(text) !== (server.flavor === 'emby')) refuse(400);
  return Date.parse(text.replace(digits, '$1-$2-$3T$4:$5:$6Z')) || refuse(400);
}

/** Routes for direct play, transcoding, subtitles and previews, and for reports from players. */
export function playingRoutes(server: ServerState, films: FilmStore): Hono {
  const app = new Hono();
  const isEmby = server.flavor === 'emby';
  const requireVideo = (context: Context) => {
    requireSession(context, server);
    const item = requireItem(context, server);
    const source = context.req.param('source') ?? queryOf(context).mediasourceid;
    return item.film === undefined || (source && source !== mediaSourceOf(server, item).Id) ? refuse(404) : item;
  };
  const fileOf = (context: Context, format: Format) => {
    const film = filmOf(server, requireVideo(context));
    const { signal } = context.req.raw;
    return keepAliveDuring(context, film ? films.film(film, format, signal) : films.testCard(format, signal));
  };
  const searchOf = (context: Context) => new URL(context.req.url).search;

  app.post('/items/:item/playbackinfo', async (context) => {
    const item = requireVideo(context);
    const asked = await bodyOf<PlaybackInfoDto>(context);
    const PlaySessionId = randomBytes(16).toString('hex');
    const offer = offerFor(server, item, asked, identityOf(context, server).token, PlaySessionId);
    const response: PlaybackInfoResponse = { MediaSources: [offer], PlaySessionId };
    return context.json(response);
  });
  app.get('/videos/:item/:name{stream\\.\\w+}', async (context) => {
    const isMkv = mediaSourceOf(server, requireVideo(context)).Container === 'mkv';
    if (queryOf(context).static !== 'true') refuse(400);
    return sendFile(context, await fileOf(context, isMkv ? 'mkv' : 'mp4'), isMkv ? 'video/x-matroska' : 'video/mp4');
  });
  app.get('/videos/:item/master.m3u8', (context) => {
    requireVideo(context);
    const variant = '#EXT-X-STREAM-INF:BANDWIDTH=900000,CODECS="avc1.4d401f,mp4a.40.2"';
    return context.body(`#EXTM3U\n${variant}\nmain.m3u8${searchOf(context)}\n`, 200, PLAYLIST);
  });
  app.get('/videos/:item/main.m3u8', async (context) => {
    const playlist = await readFile(await fileOf(context, 'hls'), 'utf8');
    const withPaths = playlist.replace(/^\d+\.ts$/gm, (name) => `hls1/main/${name}${searchOf(context)}`);
    return context.body(withPaths, 200, PLAYLIST);
  });
  app.get('/videos/:item/hls1/main/:name{\\d{3}\\.ts}', async (context) => {
    const playlist = await fileOf(context, 'hls');
    if (server.switches.conversion === 'stuck') return untilClosed(context);
    return sendFile(context, join(playlist, '..', context.req.param('name')), 'video/mp2t');
  });
  app.get('/videos/:item/:source/subtitles/:index/0/stream.srt', (context) => {
    const item = requireVideo(context);
    const stream = mediaSourceOf(server, item).MediaStreams?.[Number(context.req.param('index'))];
    if (stream?.Type !== 'Subtitle') refuse(404);
    const cues = narration(item.film?.key ?? 'test-card', secondsOf(server, item), stream.Language as Language);
    return context.text(toSrt(cues));
  });
  if (isEmby) {
    app.get('/videos/:item/index.bif', async (context) =>
      context.body(new Uint8Array(await bifFile(await fileOf(context, 'mp4')))),
    );
  } else {
    app.get(`/videos/:item/trickplay/${PREVIEW.width}/:name{\\d+\\.jpg}`, async (context) => {
      const sheets = await trickplaySheets(await fileOf(context, 'mp4'));
      const sheet = sheets[Number.parseInt(context.req.param('name'), 10)] ?? refuse(404);
      return context.body(new Uint8Array(sheet), 200, { 'content-type': 'image/jpeg' });
    });
  }
  app.delete('/videos/activeencodings', (context) => {
    requireSession(context, server);
    const { deviceid, playsessionid } = queryOf(context);
    return deviceid && playsessionid ? context.body(null, 204) : refuse(400);
  });

  app.post('/sessions/playing/:event{progress|stopped}?', async (context) => {
    const { userId } = requireSession(context, server);
    const { ItemId = '', PositionTicks, Failed } = await bodyOf<PlaybackProgressInfo & { Failed?: boolean }>(context);
    const item = server.items.get(ItemId) ?? refuse(400);
    const positionTicks = PositionTicks ?? 0;
    if (!Number.isInteger(positionTicks)) refuse(400);
    const share = positionTicks / TICKS_PER_SECOND / secondsOf(server, item);
    if (context.req.param('event') && !Failed) {
      const position = { positionTicks: share < BEGUN ? 0 : positionTicks };
      server.setWatched(userId, item.id, share > PLAYED ? { isPlayed: true, positionTicks: 0 } : position);
    }
    return context.body(null, 204);
  });
  app.on(['POST', 'DELETE'], isEmby ? '/users/:user/playeditems/:item' : '/userplayeditems/:item', (context) => {
    const { userId } = requireSession(context, server);
    const marked = requireItem(context, server);
    const lastPlayedAt = markTime(server, queryOf(context).dateplayed);
    for (const item of server.items.values()) {
      if (item !== marked && !item.parents.includes(marked.id)) continue;
      server.setWatched(userId, item.id, { isPlayed: context.req.method === 'POST', positionTicks: 0, lastPlayedAt });
    }
    return context.json(userDataOf(server, userId, marked));
  });
  return app;
}
