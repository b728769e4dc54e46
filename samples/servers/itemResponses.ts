import type {
  BaseItemDto,
  MediaSegmentDto,
  MediaSourceInfo,
  MediaStream,
  UserItemDataDto,
} from '@jellyfin/sdk/lib/generated-client/models';
import { TEST_CARD_SECONDS } from '../films/filmStore';
import { CREDITS_SECONDS, TITLE_SECONDS } from '../subtitles/narration';
import { type Item, idOf, TICKS_PER_SECOND } from './catalog';
import { PREVIEW } from './previews';
import type { ServerState } from './state';

/** The only film in an MKV file, with two audio tracks and embedded subtitles. */
const HELD_AS_MKV = 'Neon Harbor';

export const filmOf = (server: ServerState, item: Item) => (server.switches.playsTestCard ? null : (item.film ?? null));
export const secondsOf = (server: ServerState, item: Item) => filmOf(server, item)?.seconds ?? TEST_CARD_SECONDS;

/** Both servers write times with seven decimal places. */
const serverTime = (time: number) => new Date(time).toISOString().replace('Z', '0000Z');
const tagOf = (file: string | undefined) => file && idOf('jellyfin', file);

const NAMES = { eng: 'English', fre: 'French', spa: 'Spanish' };

export function mediaSourceOf(server: ServerState, item: Item): MediaSourceInfo {
  const { usualVoice, showsPictureSubtitle } = server.switches;
  const isMkv = filmOf(server, item)?.title.name === HELD_AS_MKV;
  const voice = (Language: keyof typeof NAMES): MediaStream => ({
    Type: 'Audio',
    Codec: 'aac',
    Channels: 2,
    Language,
    DisplayTitle: `${NAMES[Language]} - AAC - Stereo`,
    IsDefault: Language === usualVoice,
  });
  const text = (Language: keyof typeof NAMES, IsExternal: boolean, Title?: string): MediaStream => ({
    Type: 'Subtitle',
    Codec: 'subrip',
    Language,
    Title,
    DisplayTitle: `${Title ?? NAMES[Language]} - SUBRIP`,
    IsExternal,
    IsTextSubtitleStream: true,
  });
  const inside = [voice('fre'), text('eng', false, 'Full'), text('eng', false, 'Signs & Songs'), text('fre', false)];
  const pictures: MediaStream = {
    Type: 'Subtitle',
    Codec: 'PGSSUB',
    Language: 'eng',
    DisplayTitle: 'English - PGSSUB',
    IsTextSubtitleStream: false,
  };
  const streams: MediaStream[] = [
    { Type: 'Video', Codec: 'h264', Width: 1280, Height: 720, VideoRange: 'SDR', VideoRangeType: 'SDR' },
    voice('eng'),
    ...(isMkv ? inside : [text('eng', true)]),
    text('spa', true),
    ...(showsPictureSubtitle ? [pictures] : []),
  ];
  return {
    Id: server.flavor === 'emby' ? `mediasource_${item.id}` : item.id,
    Name: item.info.Name,
    Protocol: 'File',
    Container: isMkv ? 'mkv' : 'mp4',
    Size: secondsOf(server, item) * 90_000,
    RunTimeTicks: secondsOf(server, item) * TICKS_PER_SECOND,
    MediaStreams: streams.map((stream, Index) => ({ ...stream, Index })),
    DefaultAudioStreamIndex: Math.max(
      1,
      streams.findIndex(({ IsDefault }) => IsDefault),
    ),
    DefaultSubtitleStreamIndex: streams.indexOf(pictures),
  };
}

export function segmentsOf(server: ServerState, item: Item): MediaSegmentDto[] {
  const end = secondsOf(server, item);
  const segment = (Type: 'Intro' | 'Outro', from: number, to: number): MediaSegmentDto => ({
    Id: idOf('jellyfin', item.id + Type),
    ItemId: item.id,
    Type,
    StartTicks: from * TICKS_PER_SECOND,
    EndTicks: to * TICKS_PER_SECOND,
  });
  const intro = item.info.Type === 'Episode' ? [segment('Intro', 1, TITLE_SECONDS)] : [];
  return [...intro, segment('Outro', end - CREDITS_SECONDS, end)];
}

/** Emby has no segments, but chapters that mark the same times. */
const chaptersOf = (segments: MediaSegmentDto[]) =>
  segments.flatMap(({ Type, StartTicks, EndTicks }) =>
    Object.entries(
      Type === 'Intro' ? { IntroStart: StartTicks, IntroEnd: EndTicks } : { CreditsStart: StartTicks },
    ).map(([MarkerType, StartPositionTicks]) => ({ MarkerType, StartPositionTicks })),
  );

export function userDataOf(server: ServerState, userId: string, item: Item): UserItemDataDto {
  const watched = server.watched(userId, item.id);
  const ticks = watched?.positionTicks ?? 0;
  return {
    Key: item.id,
    Played: watched?.isPlayed ?? false,
    PlaybackPositionTicks: ticks,
    PlayedPercentage: ticks > 0 ? (100 * ticks) / TICKS_PER_SECOND / secondsOf(server, item) : undefined,
    LastPlayedDate: watched && serverTime(watched.lastPlayedAt),
  };
}

/** In lists, items have costly fields only if `fields` names them. Null includes all, as for a single item. */
export function itemResponse(server: ServerState, userId: string, item: Item, fields: string[] | null): BaseItemDto {
  const has = (field: string) => fields?.includes(field) ?? true;
  const { ProviderIds = {}, Genres = [], Overview, DateCreated, ProductionYear, ...info } = item.info;
  const series = server.items.get(info.SeriesId ?? '');
  const seriesBackdrop = tagOf(series?.pictures.backdrop);
  const userData = userDataOf(server, userId, item);
  const result: BaseItemDto = {
    ...info,
    ServerId: server.id,
    ProviderIds: has('ProviderIds') ? ProviderIds : undefined,
    Genres: has('Genres') ? Genres : undefined,
    Overview: has('Overview') ? Overview : undefined,
    DateCreated: has('DateCreated') ? DateCreated : undefined,
    ProductionYear: server.flavor === 'jellyfin' || has('ProductionYear') ? ProductionYear : undefined,
    ImageTags: item.pictures.primary ? { Primary: tagOf(item.pictures.primary)! } : {},
    BackdropImageTags: item.pictures.backdrop ? [tagOf(item.pictures.backdrop)!] : [],
    SeriesPrimaryImageTag: tagOf(series?.pictures.primary),
    ...(seriesBackdrop ? { ParentBackdropItemId: series?.id, ParentBackdropImageTags: [seriesBackdrop] } : {}),
    UserData: {
      ...userData,
      LastPlayedDate:
        server.flavor === 'jellyfin' || has('UserDataLastPlayedDate') ? userData.LastPlayedDate : undefined,
    },
  };
  if (item.film === undefined) return result;
  const seconds = secondsOf(server, item);
  result.RunTimeTicks = seconds * TICKS_PER_SECOND;
  if (has('MediaSources')) result.MediaSources = [mediaSourceOf(server, item)];
  if (server.flavor === 'emby' && has('Chapters')) result.Chapters = chaptersOf(segmentsOf(server, item));
  if (server.flavor === 'jellyfin' && has('Trickplay')) {
    const sheets = {
      Width: PREVIEW.width,
      Height: PREVIEW.height,
      TileWidth: PREVIEW.columns,
      TileHeight: PREVIEW.rows,
      ThumbnailCount: seconds / PREVIEW.seconds,
      Interval: PREVIEW.seconds * 1000,
    };
    result.Trickplay = { [item.id]: { [PREVIEW.width]: sheets } };
  }
  return result;
}
