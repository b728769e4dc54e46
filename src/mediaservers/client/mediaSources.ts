import type { MediaServerFlavor, ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { type Fields, numberOrNull, recordsIn } from '#/core/values/records';
import { t } from '#/i18n/messages';
import type { MediaSegmentRecord } from '#/playback/segments/mediaServerSkipSegments';
import { serverText } from '../rules/serverItems';

interface ServerStream {
  index: number;
  label: string;
  language: string | null;
  isDefault: boolean;
}

/** A file or version of an item. */
export interface ServerMediaSource {
  id: string;
  itemId: string;
  name: string | null;
  /** May be a list, such as "mov,mp4". */
  container: string | null;
  supportsDirectPlay: boolean;
  sizeBytes: number | null;
  /** Such as "2160p HEVC HDR EAC3 5.1". */
  tech: string;
  /** Subtitle files beside the video. */
  subtitles: ServerPlayRef['subtitles'];
  /**
   * Subtitle files for a converted stream, which has no text subtitles itself. Includes those that the server extracts
   * from the video.
   */
  textSubtitlesWhenConverted: ServerPlayRef['subtitles'];
  transcodingUrl: string | null;
  /** The audio track that a converted stream has by default. */
  defaultAudioIndex: number | null;
  /** Whether the server burns an image subtitle into a converted stream by default. */
  burnsInByDefault: boolean;
  audioStreams: ServerStream[];
  imageSubtitleStreams: ServerStream[];
}

interface ServerAddress {
  apiBase: string;
  flavor: MediaServerFlavor;
}

const IMAGE_SUBTITLE_CODECS = /^(?:pgs|pgssub|hdmv_pgs_subtitle|dvdsub|dvd_subtitle|dvbsub|dvb_subtitle|vobsub|xsub)$/i;
const CREDENTIAL_PAIR = /^(?:api_key|apikey|x-emby-token)(?:=|$)/i;
const CHANNEL_NAMES: Readonly<Record<number, string>> = { 2: '2.0', 6: '5.1', 8: '7.1' };

/** Makes a URL from the server absolute, and removes the token from it. */
function deliveryUrl({ apiBase, flavor }: ServerAddress, relative: string): string {
  const [, written = '', query = ''] = /^([^?]*)\??(.*)$/s.exec(relative) ?? [];
  const path = flavor === 'emby' ? written.replace(/^\/emby(?=\/)/i, '') : written;
  const pairs = query.split('&').filter((pair) => pair !== '' && !CREDENTIAL_PAIR.test(pair));
  return `${apiBase}${path.startsWith('/') ? '' : '/'}${path}${pairs.length > 0 ? `?${pairs.join('&')}` : ''}`;
}

/** Also checks the width, since a widescreen film has fewer lines, such as 800 instead of 1080. */
function resolution(width: number, height: number): string {
  if (width >= 3200 || height >= 1800) return '2160p';
  if (width >= 1700 || height >= 1000) return '1080p';
  if (width >= 1100 || height >= 700) return '720p';
  return height >= 520 ? '576p' : '480p';
}

export function techLine(streams: readonly Fields[]): string {
  const video = streams.find(({ Type }) => Type === 'Video') ?? {};
  const audio = streams.find(({ Type }) => Type === 'Audio') ?? {};
  const width = numberOrNull(video.Width) ?? 0;
  const height = numberOrNull(video.Height) ?? 0;
  const channels = numberOrNull(audio.Channels);
  const parts = [
    (width || height) && resolution(width, height),
    serverText(video.Codec).toUpperCase(),
    /hdr/i.test(serverText(video.VideoRange)) && 'HDR',
    serverText(audio.Codec).toUpperCase(),
    channels && (CHANNEL_NAMES[channels] ?? `${channels}ch`),
  ];
  return parts.filter(Boolean).join(' ');
}

export const playsDirectly = (source: Fields): boolean =>
  source.SupportsDirectPlay !== false || source.SupportsDirectStream === true;

const firstText = (...values: unknown[]) => values.map(serverText).find(Boolean) ?? null;

function indexed(streams: readonly Fields[], unnamed: (index: number) => string): ServerStream[] {
  return streams.flatMap(({ Index: index, DisplayTitle, Title, Language, IsDefault }) => {
    if (typeof index !== 'number') return [];
    const label = firstText(DisplayTitle, Title, Language) ?? unnamed(index);
    return { index, label, language: firstText(Language), isDefault: IsDefault === true };
  });
}

export function readMediaSource(source: Fields, askedItemId: string, server: ServerAddress): ServerMediaSource {
  const streams = recordsIn(source.MediaStreams);
  const subtitles = streams.filter(({ Type }) => Type === 'Subtitle');
  const delivered = subtitles.filter(({ DeliveryUrl, DeliveryMethod }) => DeliveryUrl && DeliveryMethod === 'External');
  const asFile = ({ DeliveryUrl, Language, Title, DisplayTitle, IsForced, IsHearingImpaired }: Fields) => ({
    url: deliveryUrl(server, serverText(DeliveryUrl)),
    language: firstText(Language),
    title: firstText(Title, DisplayTitle),
    isForced: IsForced === true,
    isHearingImpaired: IsHearingImpaired === true,
  });
  const isImage = ({ IsTextSubtitleStream, Codec }: Fields) =>
    IsTextSubtitleStream === false || IMAGE_SUBTITLE_CODECS.test(serverText(Codec));
  const conversion = firstText(source.TranscodingUrl);
  const size = numberOrNull(source.Size) ?? 0;
  const audioStreams = indexed(
    streams.filter(({ Type }) => Type === 'Audio'),
    (index) => t('Audio {index}', { index }),
  );
  const imageSubtitles = indexed(subtitles.filter(isImage), (index) => t('Subtitle {index}', { index }));
  const defaultAudio =
    audioStreams.find(({ index }) => index === source.DefaultAudioStreamIndex) ??
    audioStreams.find(({ isDefault }) => isDefault) ??
    audioStreams[0];
  return {
    id: serverText(source.Id),
    itemId: firstText(source.ItemId) ?? askedItemId,
    name: firstText(source.Name),
    container: firstText(source.Container),
    supportsDirectPlay: playsDirectly(source),
    sizeBytes: size > 0 ? size : null,
    tech: techLine(streams),
    subtitles: delivered.filter(({ IsExternal }) => IsExternal === true).map(asFile),
    textSubtitlesWhenConverted: delivered.map(asFile),
    transcodingUrl: conversion && deliveryUrl(server, conversion),
    defaultAudioIndex: defaultAudio?.index ?? null,
    burnsInByDefault: imageSubtitles.some(({ index }) => index === source.DefaultSubtitleStreamIndex),
    audioStreams,
    imageSubtitleStreams: imageSubtitles,
  };
}

/** Returns segments for the intro and the credits, which Emby marks as chapters. */
export function embyMarkerSegments(chapters: readonly Fields[], runTimeTicks: number | null): MediaSegmentRecord[] {
  const marker = (type: string) =>
    numberOrNull(
      chapters.find(
        ({ MarkerType, StartPositionTicks }) => MarkerType === type && typeof StartPositionTicks === 'number',
      )?.StartPositionTicks,
    );
  return [
    { Type: 'Intro', StartTicks: marker('IntroStart'), EndTicks: marker('IntroEnd') },
    { Type: 'Outro', StartTicks: marker('CreditsStart'), EndTicks: runTimeTicks },
  ].filter(({ StartTicks, EndTicks }) => StartTicks !== null && EndTicks !== null && EndTicks > StartTicks);
}
